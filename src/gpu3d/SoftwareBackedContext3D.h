#pragma once

#include "gpu3d/Context3D.h"
#include "gpu3d/SoftwareDevice3D.h"
#include "gpu3d/SoftwareResources3D.h"

// A context that draws without a graphics card. Its frames are read back into the bitmap that the
// stage shows.
class SoftwareBackedContext3D : public Context3D {
public:
    explicit SoftwareBackedContext3D(WorkerPool* pool); // null: one thread draws
    ~SoftwareBackedContext3D() override { Teardown(); }

    bool InitDevice() override;
    bool ExecuteCommand(const Context3DRenderState& state) override;
    void FinishCommands() override { m_device->Finish(); }
    TextureResource* CreateTexture(uint32_t width, uint32_t height, int format, bool isTarget) override;
    CubeTextureResource* CreateCubeTexture(uint32_t size, int format, bool isTarget) override;
    ProgramResource* CreateProgram() override;
    IndexBufferResource* CreateIndexBuffer(uint32_t count) override;
    VertexBufferResource* CreateVertexBuffer(uint32_t count, uint32_t wordsPerVertex) override;
    bool PresentToPlane() override { return false; }
    bool ReadBackBuffer(BitmapSurface& surface) override;
    BackEnd3D BackEndKind() const override { return BackEnd3D::kSoftware; }
    const char* GetDriverName() const override { return "Software"; }

    SoftwareDevice3D& Device() const { return *m_device.Get(); }
    // What was drawn for a texture goes into it. The worker is idle, or calls itself.
    void LeaveTextureTarget();

private:
    // What is drawn into.
    struct TargetSet {
        DeviceRef<DeviceSurface> colour;
        DeviceRef<DeviceSurface> depth;

        bool Ensure(SoftwareDevice3D& device, const RenderTarget3D& target);
    };

    bool BindTarget(const Context3DRenderState& state);
    bool ExecuteClear(const Context3DRenderState& state);
    bool ExecuteDraw(const Context3DRenderState& state);
    void SetBlendAndDepth(const Context3DRenderState& state);
    void SetStencil(const Context3DRenderState& state);
    void SetTextures(const Context3DRenderState& state);
    uint32_t SetStreams(const Context3DRenderState& state); // the number of vertices there are
    void SetConstants(const Context3DRenderState& state);

    DeviceRef<SoftwareDevice3D> m_device;
    TargetSet m_backBuffer;
    TargetSet m_textureTarget;
    DeviceRef<DeviceTexture> m_drawnTexture; // gets the texture target's pixels later
    int m_drawnFace = 0;
    uint32_t m_drawnWidth = 0;
    uint32_t m_drawnHeight = 0;
};
