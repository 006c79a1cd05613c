/*
 * Times four scenes, each drawn by Ours and by Theirs: one quad over the whole picture, many small
 * triangles, many small draws, and a new program for each draw. Both classes offer the same
 * methods, so one template for each scene runs the same steps on either, and only the function
 * that makes the program differs. Renderer and mesh are made outside the timed loop. Each timed
 * round ends with Finish, since Draw may return before its pixels are done. SetMesh comes before
 * SetProgram, as Theirs ties the attributes to the buffer bound at that moment.
 */
#include "memory/PageHeap.h"
#include "memory/WorkerPool.h"
#include "swgen3d/SoftRenderer.h"
#include "swgen3d/SoftSurface.h"
#include "swgen3d/TestPrograms.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES2/gl2.h>
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <cstring>
#include <string>

// Pictures of 1280 x 720, each by this renderer and by the system's own software rasteriser, with
// four threads. The counter "goal" is how many times faster than that it has to be.

static constexpr int kWidth = 1280;
static constexpr int kHeight = 720;
static constexpr int kTextureSize = 256;
// This makes 101 * 101 = 10201 vertices and 20000 triangles, of about 46 pixels each when the mesh
// fills the picture.
static constexpr int kCells = 100; // of the mesh, along each side

namespace {

// Both renderers read this layout as it is, with a stride of 40 bytes.
struct Vertex {
    float position[4];
    float colour[4];
    float texCoord[2];
};

struct Mesh {
    std::vector<Vertex> vertices;
    std::vector<uint16_t> indexes;
};

// Makes a square in clip space, with w = 1, from its upper left corner downwards; a size of 2 from
// -1, 1 covers the whole target. Indexes have 16 bits, so there may be 255 cells along a side at
// most: 256 * 256 vertices end at index 65535.
Mesh MakeGrid(int cells, float left, float top, float size)
{
    Mesh mesh;
    for (int y = 0; y <= cells; y++) {
        for (int x = 0; x <= cells; x++) {
            const float u = float(x) / float(cells), v = float(y) / float(cells);
            mesh.vertices.push_back(
                { { left + u * size, top - v * size, 0.5f, 1 }, { u, v, 1 - u, 1 }, { u * 4, v * 4 } });
        }
    }
    for (int y = 0; y < cells; y++) {
        for (int x = 0; x < cells; x++) {
            // A row has cells + 1 vertices, so the vertex below this one is first + cells + 1.
            // Both triangles of a cell turn the same way: with a single cell they are 0, 1, 2 and
            // 1, 3, 2.
            const int first = y * (cells + 1) + x;
            for (int corner : { first, first + 1, first + cells + 1, first + 1, first + cells + 2, first + cells + 1 })
                mesh.indexes.push_back(uint16_t(corner));
        }
    }
    return mesh;
}

// ---- ours

class Ours {
public:
    Ours()
        : m_target(kWidth, kHeight, 1, kA8R8G8B8, SoftSurface::Use::kTarget)
        , m_depth(kWidth, kHeight, 1, kDepthStencil, SoftSurface::Use::kTarget)
        , m_texture(kTextureSize, kTextureSize, 1, kA8R8G8B8, SoftSurface::Use::kTexture)
        , m_pool(3, &m_word)
        , m_renderer(&m_pool)
    {
        auto* const pixels = reinterpret_cast<uint32_t*>(m_texture.LockInternal(0, 0, 0, SurfaceLock::kWrite));
        // The product wraps at 32 bits, and its upper 24 bits become the colour under a full
        // alpha: pixel 1 is 0xff9e3779. Theirs fills its texture with the same values.
        for (int i = 0; i < kTextureSize * kTextureSize; i++)
            pixels[i] = 0xff000000 | uint32_t(i * 2654435761u >> 8);
        m_renderer.SetRenderTarget(0, &m_target);
        m_renderer.SetDepthStencil(&m_depth);
        m_renderer.SetViewport({ 0, 0, kWidth, kHeight, 0, 1 });
        m_renderer.SetCullMode(CullMode::kNone);
        m_renderer.SetDepthFunc(CompareMode::kLess);
        // Each level gets the same surface, so that none is left unset.
        for (int i = 0; i < SamplerRecord::kMaxLevels; i++)
            m_renderer.SetTexture2D(0, i, &m_texture);
        // Does the same as the vertex program in Theirs: adds constant 0 to the position, and
        // passes on colour and texture coordinates.
        TestProgram vertex(kVertexProgram);
        vertex.DeclareInput(kUsagePosition, 0, 0).DeclareInput(kUsageColour, 0, 1).DeclareInput(kUsageTexCoord, 0, 2);
        vertex.Add(kOpAdd, Out(kRasterOutRegister, 0), { In(kInputRegister, 0), In(kConstRegister, 0) });
        vertex.Add(kOpMov, Out(kColourOutRegister, 0), { In(kInputRegister, 1) });
        vertex.Add(kOpMov, Out(kTexCoordOutRegister, 0), { In(kInputRegister, 2) });
        m_vertexProgram = vertex.Make();
        m_renderer.SetVertexShader(m_vertexProgram.get());
    }
    ~Ours() { FixedFree(m_vertices); }

    void SetMesh(const Mesh& mesh)
    {
        // Null at the first call. Later the old vertices can go at once, as Draw no longer needs
        // them after it has returned.
        FixedFree(m_vertices);
        // The streams take addresses as words from ToWord, so the vertices are copied into memory
        // from FixedAlloc. Each copy has a new address, so the streams are set again below.
        m_vertices = static_cast<Vertex*>(FixedAlloc(mesh.vertices.size() * sizeof(Vertex)));
        memcpy(static_cast<void*>(m_vertices), mesh.vertices.data(), mesh.vertices.size() * sizeof(Vertex));
        m_indexes = mesh.indexes;
        m_vertexCount = uint32_t(mesh.vertices.size());
        const auto stream = [&](const float* first, uint32_t type) {
            return VertexStreamElement { ToWord(first), sizeof(Vertex), type };
        };
        m_renderer.SetStream(kUsagePosition, 0, stream(m_vertices->position, 4));
        m_renderer.SetStream(kUsageColour, 0, stream(m_vertices->colour, 4));
        m_renderer.SetStream(kUsageTexCoord, 0, stream(m_vertices->texCoord, 2));
    }
    void SetProgram(std::unique_ptr<ShaderCode> program)
    {
        // The renderer is given a bare pointer, so the old program may only go after the new one
        // has been set. The assignment below then deletes it and keeps the new one alive.
        m_renderer.SetPixelShader(program.get());
        m_pixelProgram = std::move(program);
    }
    void SetDepth(bool isEnabled) { m_renderer.SetDepthEnable(isEnabled); }
    void Clear()
    {
        // Waiting draws still have to test against the old depth, so they are drawn before it is
        // cleared.
        m_renderer.Finish();
        m_depth.ClearDepth(1, 0, 0, 0, 0);
    }
    void Move(float x, float y)
    {
        // The vertex program adds this to each position. The last two values are zero, so depth
        // and w stay as they are.
        const float offset[] = { x, y, 0, 0 };
        m_renderer.SetVertexShaderConstantsF(0, offset, 1);
    }
    void Draw() { m_renderer.Draw(m_indexes.data(), DrawType::kTriangles16, int(m_indexes.size() / 3), m_vertexCount); }
    void Finish() { m_renderer.Finish(); }

private:
    SoftSurface m_target;
    SoftSurface m_depth;
    SoftSurface m_texture;
    SpinLockWord m_word;
    WorkerPool m_pool;
    // Declared after the surfaces and the pool that it points to, so that it is destroyed before
    // them.
    SoftRenderer m_renderer;
    std::unique_ptr<ShaderCode> m_vertexProgram;
    std::unique_ptr<ShaderCode> m_pixelProgram;
    Vertex* m_vertices = nullptr;
    std::vector<uint16_t> m_indexes;
    uint32_t m_vertexCount = 0;
};

std::unique_ptr<ShaderCode> TexturedProgram()
{
    TestProgram program(kPixelProgram);
    program.DeclareSampler(0, 2);
    program.Add(kOpTexLd, Out(kTempRegister, 0), { In(kTextureRegister, 0), In(kSamplerRegister, 0) });
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTempRegister, 0) });
    return program.Make();
}

std::unique_ptr<ShaderCode> ColouredProgram()
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    return program.Make();
}

std::unique_ptr<ShaderCode> LitProgram()
{
    // With texel p and colour c this gives p * dot(p.xyz, c.xyz) + c, as litText does but for the
    // small number added there.
    TestProgram program(kPixelProgram);
    program.DeclareSampler(0, 2);
    program.Add(kOpTexLd, Out(kTempRegister, 0), { In(kTextureRegister, 0), In(kSamplerRegister, 0) });
    program.Add(kOpDp3, Out(kTempRegister, 1), { In(kTempRegister, 0), In(kInputRegister, 0) });
    program.Add(kOpMad, Out(kTempRegister, 0), { In(kTempRegister, 0), In(kTempRegister, 1), In(kInputRegister, 0) });
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTempRegister, 0) });
    return program.Make();
}

// ---- the system's

class Theirs {
public:
    Theirs()
    {
        // Mesa reads these from the environment, so they are set before EGL starts. They give the
        // rasteriser four threads, keep a graphics card out of it, and turn off the shader cache
        // on disk, which would spare it the compiling that BM_NewProgram is to time.
        setenv("LP_NUM_THREADS", "4", 1);
        setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
        setenv("MESA_SHADER_CACHE_DISABLE", "1", 1);
        const auto getDisplay
            = reinterpret_cast<PFNEGLGETPLATFORMDISPLAYEXTPROC>(eglGetProcAddress("eglGetPlatformDisplayEXT"));
        // This platform needs no window system. All drawing goes into the framebuffer object made
        // below, so the context is made current without a surface.
        m_display = getDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr);
        eglInitialize(m_display, nullptr, nullptr);
        eglBindAPI(EGL_OPENGL_ES_API);
        // The surface type has to be given as 0, since EGL would otherwise ask for configs that
        // can draw to windows.
        const EGLint settings[] = { EGL_RENDERABLE_TYPE, EGL_OPENGL_ES2_BIT, EGL_SURFACE_TYPE, 0, EGL_NONE };
        EGLConfig config;
        EGLint count = 0;
        eglChooseConfig(m_display, settings, &config, 1, &count);
        const EGLint version[] = { EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE };
        m_context = eglCreateContext(m_display, config, EGL_NO_CONTEXT, version);
        eglMakeCurrent(m_display, EGL_NO_SURFACE, EGL_NO_SURFACE, m_context);

        GLuint buffers[2];
        glGenRenderbuffers(2, buffers);
        glGenFramebuffers(1, &m_frame);
        glBindFramebuffer(GL_FRAMEBUFFER, m_frame);
        GLuint picture;
        glGenTextures(1, &picture);
        glBindTexture(GL_TEXTURE_2D, picture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, kWidth, kHeight, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, picture, 0);
        glBindRenderbuffer(GL_RENDERBUFFER, buffers[1]);
        glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT16, kWidth, kHeight);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, buffers[1]);
        glViewport(0, 0, kWidth, kHeight);

        GLuint texture;
        glGenTextures(1, &texture);
        // Stays bound to texture unit 0, which is where the sampler of a newly linked program
        // reads.
        glBindTexture(GL_TEXTURE_2D, texture);
        std::vector<uint32_t> pixels(kTextureSize * kTextureSize);
        // Where size_t has 64 bits the product does not wrap as it does in Ours, but the pixels
        // are the same: the cast keeps bits 8 to 39, and the alpha covers the upper eight of
        // these.
        for (size_t i = 0; i < pixels.size(); i++)
            pixels[i] = 0xff000000 | uint32_t(i * 2654435761u >> 8);
        glTexImage2D(
            GL_TEXTURE_2D, 0, GL_RGBA, kTextureSize, kTextureSize, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        // The default filter for shrinking wants smaller levels, which this texture does not have.
        // GL would then treat it as incomplete, and it would be sampled as black.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        glDepthFunc(GL_LESS);
        glGenBuffers(2, m_buffers);
        // Times from another driver, or from draws into an incomplete framebuffer, would mean
        // nothing as a reference.
        if (glCheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE
            || !strstr(reinterpret_cast<const char*>(glGetString(GL_RENDERER)), "llvmpipe"))
            abort();
    }
    ~Theirs()
    {
        // A context that is still current would not be destroyed until it is released, so it is
        // released first.
        eglMakeCurrent(m_display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        eglDestroyContext(m_display, m_context);
        eglTerminate(m_display);
    }

    void SetMesh(const Mesh& mesh)
    {
        glBindBuffer(GL_ARRAY_BUFFER, m_buffers[0]);
        glBufferData(
            GL_ARRAY_BUFFER, GLsizeiptr(mesh.vertices.size() * sizeof(Vertex)), mesh.vertices.data(), GL_STATIC_DRAW);
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, m_buffers[1]);
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(mesh.indexes.size() * 2), mesh.indexes.data(), GL_STATIC_DRAW);
        m_count = GLsizei(mesh.indexes.size());
    }
    void SetProgram(const std::string& pixelProgram)
    {
        const char* const vertexProgram
            = "attribute vec4 position; attribute vec4 colour; attribute vec2 texCoord; uniform vec4 offset;"
              "varying vec4 c; varying vec2 t;"
              "void main() { gl_Position = position + offset; c = colour; t = texCoord; }";
        const std::string source
            = "precision highp float; uniform sampler2D s; varying vec4 c; varying vec2 t; void main() { "
            + pixelProgram + " }";
        // It is still in use here, so GL only marks it and deletes it once glUseProgram below has
        // put the new one in its place.
        if (m_program)
            glDeleteProgram(m_program);
        m_program = glCreateProgram();
        const std::pair<GLenum, const char*> shaders[]
            = { { GL_VERTEX_SHADER, vertexProgram }, { GL_FRAGMENT_SHADER, source.c_str() } };
        for (const auto& [type, text] : shaders) {
            const GLuint shader = glCreateShader(type);
            glShaderSource(shader, 1, &text, nullptr);
            glCompileShader(shader);
            glAttachShader(m_program, shader);
            // The shader lives on for as long as it is attached to the program, and goes together
            // with it.
            glDeleteShader(shader);
        }
        // Bound locations take effect at the next link, so these lines come before it. They match
        // the numbers in the pointers below.
        glBindAttribLocation(m_program, 0, "position");
        glBindAttribLocation(m_program, 1, "colour");
        glBindAttribLocation(m_program, 2, "texCoord");
        glLinkProgram(m_program);
        glUseProgram(m_program);
        // A location belongs to one linked program, so it is asked for again each time. The
        // uniform itself starts at zero, so a scene that never calls Move draws the mesh where it
        // was made.
        m_offset = glGetUniformLocation(m_program, "offset");
        for (GLuint i = 0; i < 3; i++)
            glEnableVertexAttribArray(i);
        // With a buffer bound, GL takes the pointer as an offset in bytes: 0, 16 and 32 for the
        // three fields.
        const auto place = [](size_t offset) { return reinterpret_cast<const void*>(offset); };
        glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, sizeof(Vertex), place(offsetof(Vertex, position)));
        glVertexAttribPointer(1, 4, GL_FLOAT, GL_FALSE, sizeof(Vertex), place(offsetof(Vertex, colour)));
        glVertexAttribPointer(2, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex), place(offsetof(Vertex, texCoord)));
    }
    void SetDepth(bool isEnabled) { isEnabled ? glEnable(GL_DEPTH_TEST) : glDisable(GL_DEPTH_TEST); }
    // GL clears to a depth of 1 by default. The mesh has z = 0.5, which the default depth range
    // turns into 0.75, so it passes the test after a clear.
    void Clear() { glClear(GL_DEPTH_BUFFER_BIT); }
    void Move(float x, float y) { glUniform4f(m_offset, x, y, 0, 0); }
    // The null pointer is an offset too, the start of the bound index buffer.
    void Draw() { glDrawElements(GL_TRIANGLES, m_count, GL_UNSIGNED_SHORT, nullptr); }
    void Finish() { glFinish(); }

private:
    EGLDisplay m_display;
    EGLContext m_context;
    GLuint m_frame = 0;
    GLuint m_buffers[2];
    GLuint m_program = 0;
    // GL ignores a uniform set at location -1, so Move has no effect before the first SetProgram.
    GLint m_offset = -1;
    GLsizei m_count = 0;
};

// Ties the page heap to a scope. The benchmarks of Ours declare it before they call a template, so
// the renderer in there is made after the heap and gone before it.
struct Heap {
    Heap() { PageHeap::Create(); }
    ~Heap() { PageHeap::Destroy(); }
};

// ---- what is drawn

template <class Renderer, class Program> void DrawTexturedQuad(benchmark::State& state, const Program& program)
{
    Renderer renderer;
    renderer.SetMesh(MakeGrid(1, -1, 1, 2));
    renderer.SetProgram(program());
    renderer.SetDepth(false);
    // Two triangles cover all 921600 pixels, so nearly all the time goes into pixels and hardly
    // any into vertices.
    for (auto _ : state) {
        renderer.Draw();
        renderer.Finish();
    }
    state.counters["goal"] = 1;
}

template <class Renderer, class Program> void DrawSmallTriangles(benchmark::State& state, const Program& program)
{
    Renderer renderer;
    renderer.SetMesh(MakeGrid(kCells, -1, 1, 2));
    renderer.SetProgram(program());
    renderer.SetDepth(true);
    // All triangles have the same depth in each round. Without the clear, those of the second
    // round would fail the test for less.
    for (auto _ : state) {
        renderer.Clear();
        renderer.Draw();
        renderer.Finish();
    }
    state.counters["goal"] = 2.5;
}

template <class Renderer, class Program> void DrawOften(benchmark::State& state, const Program& program)
{
    Renderer renderer;
    renderer.SetMesh(MakeGrid(1, -1, 1, 0.05f));
    renderer.SetProgram(program());
    renderer.SetDepth(false);
    for (auto _ : state) {
        for (int i = 0; i < 1000; i++) {
            // Places the quads in 40 columns and 25 rows, each 32 x 18 pixels in size: number 41
            // is moved by 0.05 to the right and 0.05 down. Only a vertex constant changes between
            // draws, so this shows what a draw costs by itself.
            renderer.Move(float(i % 40) * 0.05f, float(i / 40) * -0.05f);
            renderer.Draw();
        }
        renderer.Finish();
    }
    state.counters["goal"] = 1.25;
}

template <class Renderer, class Program> void DrawWithNewProgram(benchmark::State& state, const Program& program)
{
    Renderer renderer;
    renderer.SetMesh(MakeGrid(1, -1, 1, 0.05f));
    renderer.SetDepth(true);
    for (auto _ : state) {
        // The program is made inside the timed loop, and the quad has just 576 pixels, so that the
        // time is mainly that of getting a new program ready.
        renderer.SetProgram(program());
        renderer.Draw();
        renderer.Finish();
    }
    state.counters["goal"] = 20;
}

const auto texturedText = [] { return std::string("gl_FragColor = texture2D(s, t);"); };
const auto colouredText = [] { return std::string("gl_FragColor = c;"); };
// The number goes up with each call, so GL never gets the same source twice and cannot take a
// finished program from a cache.
const auto litText = [] {
    static int number;
    return "vec4 p = texture2D(s, t); gl_FragColor = p * dot(p.xyz, c.xyz) + c + float(" + std::to_string(++number)
        + ") * 0.0001;";
};

void BM_TexturedQuad(benchmark::State& state)
{
    const Heap heap;
    DrawTexturedQuad<Ours>(state, TexturedProgram);
}
void BM_TexturedQuadReference(benchmark::State& state)
{
    DrawTexturedQuad<Theirs>(state, texturedText);
}
void BM_SmallTriangles(benchmark::State& state)
{
    const Heap heap;
    DrawSmallTriangles<Ours>(state, ColouredProgram);
}
void BM_SmallTrianglesReference(benchmark::State& state)
{
    DrawSmallTriangles<Theirs>(state, colouredText);
}
void BM_ThousandDraws(benchmark::State& state)
{
    const Heap heap;
    DrawOften<Ours>(state, TexturedProgram);
}
void BM_ThousandDrawsReference(benchmark::State& state)
{
    DrawOften<Theirs>(state, texturedText);
}
void BM_NewProgram(benchmark::State& state)
{
    const Heap heap;
    DrawWithNewProgram<Ours>(state, LitProgram);
}
void BM_NewProgramReference(benchmark::State& state)
{
    DrawWithNewProgram<Theirs>(state, litText);
}

} // namespace

// The work is spread over threads, so CPU time is summed over the whole process, while real time
// decides how many rounds are run.
BENCHMARK(BM_TexturedQuad)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
// The name puts the reference under that of its benchmark, so that one filter picks both.
BENCHMARK(BM_TexturedQuadReference)
    ->Name("BM_TexturedQuad/reference")
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(BM_SmallTriangles)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BM_SmallTrianglesReference)
    ->Name("BM_SmallTriangles/reference")
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(BM_ThousandDraws)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BM_ThousandDrawsReference)
    ->Name("BM_ThousandDraws/reference")
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(BM_NewProgram)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(BM_NewProgramReference)
    ->Name("BM_NewProgram/reference")
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
