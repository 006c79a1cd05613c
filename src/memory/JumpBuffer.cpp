#include "memory/PlayerEntryGuard.h"

// A buffer holds eight 64-bit words: rbx, rbp, r12 to r15, the stack position as
// the caller sees it after the return, and the resume address.
asm(R"(
    .text
    .p2align 4
    .globl vmSetJmp
    .type vmSetJmp, @function
vmSetJmp:
    movq %rbx, (%rdi)
    movq %rbp, 8(%rdi)
    movq %r12, 16(%rdi)
    movq %r13, 24(%rdi)
    movq %r14, 32(%rdi)
    movq %r15, 40(%rdi)
    leaq 8(%rsp), %rdx
    movq %rdx, 48(%rdi)
    movq (%rsp), %rdx
    movq %rdx, 56(%rdi)
    xorl %eax, %eax
    ret
    .size vmSetJmp, . - vmSetJmp

    .p2align 4
    .globl vmLongJmp
    .type vmLongJmp, @function
vmLongJmp:
    movl %esi, %eax
    movq (%rdi), %rbx
    movq 8(%rdi), %rbp
    movq 16(%rdi), %r12
    movq 24(%rdi), %r13
    movq 32(%rdi), %r14
    movq 40(%rdi), %r15
    movq 48(%rdi), %rsp
    jmpq *56(%rdi)
    .size vmLongJmp, . - vmLongJmp

    .p2align 4
    .globl vmCallWithRegistersSaved
    .type vmCallWithRegistersSaved, @function
vmCallWithRegistersSaved:
    pushq %rbp
    movq %rsp, %rbp
    pushq %rbx
    pushq %r12
    pushq %r13
    pushq %r14
    pushq %r15
    pushq %rbp
    movq %rdi, %rax
    movq %rsp, %rdi
    call *%rax
    leaveq
    ret
    .size vmCallWithRegistersSaved, . - vmCallWithRegistersSaved
)");
