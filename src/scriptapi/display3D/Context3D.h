#pragma once

#include "gpu3d/Context3D.h"
#include "scriptapi/display3D/Buffers3D.h"
#include "scriptapi/events/EventDispatcher.h"

#include <memory>

class BitmapDataObject;
class Matrix3DObject;
class RectangleObject;
class Stage3DObject;
class TextureBaseObject;

// What scripts draw 3D content with: checks what they say and hands it to the context.
class Context3DObject final : public EventDispatcherObject {
public:
    using EventDispatcherObject::EventDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void bind(Stage3DObject* stage3D, Context3D* context); // once; takes the context
    Context3D& context() const { return *m_context; }
    bool isShown() const { return m_isConfigured && !m_isDisposed; }
    void release();                             // the context goes, and nobody hears of it
    void addUpload(TextureBaseObject* texture); // that is being decoded
    void deliverTextures();                     // those that are through; runs script

    // --- Natives

    String* get_driverInfo();
    bool get_enableErrorChecking() { return m_checksErrors; }
    void set_enableErrorChecking(bool on) { m_checksErrors = on; }
    void dispose();

    void configureBackBuffer(int32_t width, int32_t height, int32_t antiAlias, bool hasDepthAndStencil);
    void clear(double red, double green, double blue, double alpha, double depth, uint32_t stencil, uint32_t mask);
    void drawTriangles(IndexBuffer3DObject* indexBuffer, int32_t firstIndex, int32_t triangles);
    void present();
    void drawToBitmapData(BitmapDataObject* destination);

    void setProgram(Program3DObject* program);
    void setProgramConstantsFromVector(String* type, int32_t first, DoubleVectorObject* data, int32_t registers);
    void setProgramConstantsFromMatrix(String* type, int32_t first, Matrix3DObject* matrix, bool isTransposed);
    void setProgramConstantsFromByteArray(
        String* type, int32_t first, int32_t registers, ByteArrayObject* data, uint32_t offset);
    void setVertexBufferAt(int32_t index, VertexBuffer3DObject* buffer, int32_t offset, String* format);
    void setTextureAt(int32_t sampler, TextureBaseObject* texture);

    void setBlendFactors(String* source, String* destination);
    void setColorMask(bool red, bool green, bool blue, bool alpha);
    void setDepthTest(bool writes, String* compareMode);
    void setCulling(String* face);
    void setStencilActions(
        String* face, String* compareMode, String* bothPass, String* depthFail, String* depthPassStencilFail);
    void setStencilReferenceValue(uint32_t reference, uint32_t readMask, uint32_t writeMask);
    void setScissorRectangle(RectangleObject* rectangle);

    VMObject* createProgram();
    VMObject* createVertexBuffer(int32_t count, int32_t wordsPerVertex);
    VMObject* createIndexBuffer(int32_t count);
    VMObject* createTexture(int32_t width, int32_t height, String* format, bool isTarget);
    VMObject* createCubeTexture(int32_t size, String* format, bool isTarget);
    void _setRenderTarget(TextureBaseObject* texture, bool hasDepthAndStencil, int32_t face);

private:
    void requireAlive(); // ContextIsGone
    bool mayDraw();
    void checkDrawn(bool isDrawn);
    void setConstants(int type, int64_t first, const float* values, int64_t registers);
    void checkTextureSize(int32_t width, int32_t height, int32_t limit, ScriptError tooLarge);
    void reserve(ResourceKind kind, uint32_t bytes);
    // The object gets its resource; the error is raised when it isn't valid.
    template <class Object, class Resource>
    Object* finishResource(Object* object, Resource* resource, uint32_t bytes, ScriptError error);

    std::unique_ptr<Context3D> m_context;
    CountedRef<Stage3DObject> m_stage3D; // null after dispose
    RCList<TextureBaseObject> m_uploads;
    bool m_isDisposed = false;
    bool m_checksErrors = false;
    bool m_isConfigured = false;
};
