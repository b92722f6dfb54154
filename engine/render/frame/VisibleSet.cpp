#include <algorithm>
#include <cmath>

#include "engine/render/Renderer.h"
#include "engine/render/SheetStack.h"
#include "engine/render/frame/BlendedMesh.h"
#include "engine/render/frame/DrawList.h"
#include "engine/render/frame/FullScreen.h"

namespace engine {

namespace {

// The views after VisibleSet::CameraView: the sun's, for the near and the far part of the shadow map.
constexpr size_t NearShadowView = 1, FarShadowView = 2;
/// The bits of the three views in VisibleRenderer::views.
constexpr uint32_t CameraBit = 1, NearShadowBit = 2, FarShadowBit = 4;
/// Position of the distance step in a batch key; see VisibleSet::AddRenderers().
constexpr int BatchKeyStepShift = 8;

/// Returns the largest scale of the matrix's axes.
float LargestScale(const Matrix& place) {
    float squared = 1e-12f;  // not 0, because the caller divides by the result
    for (const float* axis = place.m; axis < place.m + 12; axis += 4)
        squared = std::max(squared, Vector3{axis[0], axis[1], axis[2]}.SquaredLength());
    return std::sqrt(squared);
}

/// Returns the camera's frustum, extended towards the sun to contain all objects that may cast shadows into
/// the camera's view. `sun`: the sun's view.
Frustum ShadowCasterFrustum(const Frustum& picture, const View& sun) {
    // The third row of a view matrix is the view's forward axis. Shadows fall in this direction.
    const Vector3 awayFromSun{sun.view.m[2], sun.view.m[6], sun.view.m[10]};
    // The distance between the near and the far plane of the sun's view. No shadow is longer.
    const float shadowLength = 2 / sun.projection.m[10];
    const Vector3 longestShadow = awayFromSun * shadowLength;

    // Move each plane outwards by as much as the longest shadow reaches inwards through it. Add a margin in
    // metres, because shaders also sample the shadow map around each point.
    constexpr float Margin = 0.25f;
    Frustum extended = picture;
    for (Plane& plane : extended) plane.distance += std::max(0.0f, Dot(plane.normal, longestShadow)) + Margin;
    // Disable the far plane: if the normal is 0, all points are in front. The plane isn't needed, because
    // shadows end before it.
    extended.back() = {{}, 1};
    return extended;
}

}  // namespace

/// Data that all sub-meshes of a renderer share.
struct VisibleSet::SharedData {
    /// `viewBits`: a bit for each view that sees the renderer.
    SharedData(const DrawWorld::Drawable& rendererData, const GpuMesh& gpuMesh, uint32_t instanceIndex,
               uint32_t viewBits, float cameraDistance)
        : drawable(rendererData),
          gpu(gpuMesh),
          vertexArray(gpuMesh.vertexArray),
          instance(instanceIndex),
          views(viewBits),
          distance(cameraDistance) {}

    const DrawWorld::Drawable& drawable;
    const GpuMesh& gpu;
    uint32_t vertexArray, instance, bones = FrameData::None, views;
    float distance;
    /// Largest error that a level of detail may have without being visible, in the mesh's units; see
    /// CoarseLevel::error.
    float maxError = 0;

    bool Skinned() const { return bones != FrameData::None; }
};

/// Adds a sub-mesh to the list of each view that sees it. `shared`: what all sub-meshes of the renderer have
/// in common. `prepared`: the material to draw this one with.
[[gnu::always_inline]] inline void VisibleSet::AddPart(const SharedData& shared, const GpuMesh::Part& part,
                                                       PreparedMaterial& prepared) {
    if (part.all.count == 0) return;
    const bool hasMissingVertices = part.highest >= shared.drawable.mesh->VertexCount();
    if (hasMissingVertices) return;
    const PreparedMaterial::FramePasses& passes = prepared.PassesFor(shared.Skinned());
    if (passes.frame != m_frame) PreparePasses(prepared, shared.Skinned());
    if (!passes.picture) return;

    const auto number = static_cast<uint32_t>(m_items.size());
    // Set the members one by one: a whole DrawItem would be built elsewhere and then copied.
    DrawItem& item = m_items.emplace_back();
    item.pass = passes.picture;
    item.shadow = passes.shadow;
    item.block = shared.drawable.block;
    // The values in a property block can rule out deferred shading.
    const bool isDeferred = passes.surface && (!item.block || CanBeDeferred(*item.block));
    item.surface = isDeferred ? passes.surface : nullptr;
    item.vertexArray = shared.vertexArray;
    item.firstInstance = shared.instance;
    item.instanceCount = 1;
    item.chain = FrameData::None;
    item.gathered = false;
    item.bones = shared.bones;
    item.range = part.RangeFor(shared.maxError);
    item.mode = static_cast<uint8_t>(part.mode);
    item.wideIndices = shared.gpu.wideIndices;
    item.mirrored = shared.drawable.mirrored;

    // Add the item to the list of each view that sees it.
    if (shared.views & CameraBit) {
        m_lists[CameraView].Add(
            DrawList::PictureKey(number, passes.pictureOrder, shared.distance, shared.vertexArray));
        if (passes.depth) AddDepthPrepass(shared, passes);
    }
    if (!passes.shadow) return;
    const uint64_t key = DrawList::ShadowKey(number, passes.shadowOrder, shared.vertexArray);
    if (shared.views & NearShadowBit) m_lists[NearShadowView].Add(key);
    if (shared.views & FarShadowBit) m_lists[FarShadowView].Add(key);
}

/// Copies the last item, and makes the copy use the material's depth pass. The copy is sorted as if it were a
/// little farther away, so it's drawn earlier: all meshes of a character write their depth before the first
/// of them is drawn.
void VisibleSet::AddDepthPrepass(const SharedData& shared, const PreparedMaterial::FramePasses& passes) {
    constexpr float ExtraDistance = 0.3f;  // in metres
    const auto number = static_cast<uint32_t>(m_items.size());
    m_items.push_back(m_items.back());
    m_items.back().pass = passes.depth;
    // PictureKey() raises smaller distances to `Nearest`. Do that before adding `ExtraDistance`, or the copy
    // could end up at the same distance as the item.
    const float distance = std::max(shared.distance, DrawList::Nearest) + ExtraDistance;
    m_lists[CameraView].Add(DrawList::PictureKey(number, passes.pictureOrder, distance, shared.vertexArray));
}

void VisibleSet::Find(std::span<const View* const> views, const Lighting& lighting, FrameData& data,
                      std::span<const Ref<Renderer>> only) {
    m_frame = NextFrameNumber();
    m_items.clear();
    m_shadowPasses.clear();
    for (DrawList& list : m_lists) list.Clear();

    Frustum frustums[MostViews + 1];
    for (size_t i = 0; i < views.size(); ++i) {
        frustums[i] = ExtractFrustum(views[i]->projection * views[i]->view);
        // The size of a pixel in metres, at a distance of one metre.
        m_pixelSizes[i] = 2 / (views[i]->projection.m[5] * static_cast<float>(views[i]->height));
    }
    const View& camera = *views[0];
    SetCameraPlanes(camera);
    const Plane& front = m_cameraPlanes[0];

    // The near part of the shadow map is drawn anew in every frame, so it only needs objects that may cast
    // shadows into this frame. Find them with an additional frustum.
    const bool hasShadows = views.size() > 1;
    const uint32_t casterBit = hasShadows ? 1u << views.size() : 0;
    if (hasShadows) frustums[views.size()] = ShadowCasterFrustum(frustums[0], *views[1]);

    const DrawWorld& world = DrawWorld::Get();
    const std::span<DrawWorld::VisibleRenderer> visible =
        world.FindVisible({frustums, views.size() + (hasShadows ? 1 : 0)}, front, m_storage);
    for (DrawWorld::VisibleRenderer& found : visible) {
        // Don't draw objects outside the additional frustum into the near part of the shadow map. Remove the
        // frustum's own bit from the others, because it doesn't stand for a view.
        const bool mayCastShadows = (found.views & casterBit) != 0;
        found.views &= mayCastShadows ? ~casterBit : ~NearShadowBit;

        if (only.empty()) continue;
        const auto listed = std::ranges::find(only, &world.RendererAt(found.index), &Ref<Renderer>::Get);
        if (listed == only.end()) found.views = 0;
    }

    if (world.showsRenderers) AddRenderers(world, visible, camera, lighting, data);
    if (only.empty()) {
        for (const SheetStack* stack : world.stacks)
            AddStack(*stack, camera.layers, frustums[0], front, lighting, data);
    }

    // Bring the items of each view into drawing order, and combine equal ones into one draw call.
    for (size_t view = 0; view < MostViews; ++view) {
        m_lists[view].Sort();
        m_lists[view].BatchItems(m_items, view == CameraView ? &DrawItem::pass : &DrawItem::shadow, data);
    }
}

/// Calculates three planes through the camera, from which NearestDistance() measures how far objects are
/// away. The first one faces forward, the others face right and up.
void VisibleSet::SetCameraPlanes(const View& camera) {
    // The rows of the view matrix are the camera's axes: right, up and forward.
    const Vector3 forward{camera.view.m[2], camera.view.m[6], camera.view.m[10]};
    m_cameraPlanes[0] = {forward, -Dot(camera.position, forward)};
    for (size_t i = 0; i < 2; ++i) {
        // Scale the plane's normal so that, for a point at the edge of the view, DistanceTo() returns the
        // same as for the plane that faces forward. For points inside the view, it returns less.
        const float focalLength = camera.projection.m[i * 5];
        const float asymmetry = std::abs(camera.projection.m[8 + i]);  // 0 for a symmetric view
        const float scale = focalLength / (1 + asymmetry);
        const Vector3 side = Vector3{camera.view.m[i], camera.view.m[4 + i], camera.view.m[8 + i]} * scale;
        m_cameraPlanes[i + 1] = {side, -Dot(camera.position, side)};
    }
}

/// Adds a stack of flat meshes (sheets), such as the pictures and texts of a window, to the camera's view.
/// All sheets get the same distance from `front`, the plane through the camera, which keeps their order.
/// Stacks with `inFront` count as nearer than everything else, and are sorted by distance among themselves.
void VisibleSet::AddStack(const SheetStack& stack, uint32_t layers, const Frustum& frustum,
                          const Plane& front, const Lighting& lighting, FrameData& data) {
    if (!stack.Anchor()) return;
    const float stackDistance = front.DistanceTo(stack.Anchor()->Position());
    constexpr float InFrontScale = 1e-4f;  // a kilometre counts as ten centimetres
    const float distance = stack.inFront ? DrawList::Nearest + stackDistance * InFrontScale : stackDistance;

    for (const SheetStack::Sheet& sheet : stack.sheets) {
        if (!sheet.place) continue;
        const bool isInLayers = layers >> sheet.place->Owner().Layer() & 1;
        if (!isInLayers) continue;
        const Matrix& matrix = sheet.place->WorldMatrix();
        const Bounds bounds = sheet.mesh->GetBounds().Transformed(matrix);
        if (!bounds.Intersects(frustum)) continue;

        InstanceData instance{.ignoresShadows = 1};
        WriteRows(matrix, instance.world);
        const uint32_t lamps = lighting.LampsReaching(bounds);
        const GpuMesh& gpu = GpuMesh::Prepare(*sheet.mesh);
        const DrawWorld::Drawable drawable{.mesh = sheet.mesh.Get()};
        const SharedData shared(drawable, gpu, data.AddInstance(instance, lamps), CameraBit, distance);
        AddPart(shared, gpu.parts.front(), *PreparedMaterial::GetOrCreate(*sheet.material));
    }
}

/// Adds a renderer as a new item, because it can't join the item of an equal renderer. Equal renderers with
/// the same `batchKey` can join this item later.
[[gnu::always_inline]] inline void VisibleSet::AddNewItem(const DrawWorld& world,
                                                          DrawWorld::VisibleRenderer visible,
                                                          uint32_t batchKey, uint32_t lamps,
                                                          FrameData& data) {
    const DrawWorld::Drawable& drawable = world.DrawableAt(visible.index);
    const GpuMesh& gpu = GpuMesh::Prepare(*drawable.mesh);
    const uint32_t instance = data.AddInstance(world.InstanceAt(visible.index), lamps);
    // `material` is null unless the renderer has exactly one.
    const bool isComplex = drawable.skinned || !drawable.material || gpu.parts.size() != 1 || gpu.hasCoarser;
    if (isComplex) {
        AddComplexRenderer(world, visible, instance, data);
        return;
    }

    const auto item = static_cast<uint32_t>(m_items.size());
    AddPart(SharedData(drawable, gpu, instance, visible.views, visible.distance), gpu.parts[0],
            *drawable.material);

    // Let equal renderers join this item only if it's opaque: transparent items have to be sorted one by one.
    const bool wasAdded = m_items.size() > item;
    const bool isOpaque = drawable.material->queue <= LastOpaqueQueue;
    if (DrawList::instancing && wasAdded && isOpaque && !drawable.block) {
        const uint32_t step = batchKey >> BatchKeyStepShift;
        drawable.material->plainPasses.last[step & 1] = {drawable.mesh, batchKey, item};
    }
}

/// Adds the visible renderers. There may be thousands, but most of them just join the item of an equal
/// renderer, which is quick.
void VisibleSet::AddRenderers(const DrawWorld& world, std::span<const DrawWorld::VisibleRenderer> all,
                              const View& camera, const Lighting& lighting, FrameData& data) {
    for (const DrawWorld::VisibleRenderer& visible : all) {
        // Leave out the views that don't draw the renderer's layer, or don't need it because it casts no
        // shadows.
        const DrawWorld::Drawable& drawable = world.DrawableAt(visible.index);
        const uint32_t layer = drawable.skinned ? 1u << (world.RendererAt(visible.index).Owner().Layer() & 31)
                                                : drawable.layerBit;
        uint32_t views = 0;
        if (camera.layers & layer) views |= visible.views & CameraBit;
        if (drawable.castsShadows && camera.casters & layer) views |= visible.views & ~CameraBit;
        if (!drawable.mesh || views == 0) continue;

        const uint32_t lamps =
            lighting.lampCount == 0 ? 0 : lighting.LampsReaching(world.BoundsAt(visible.index));
        // Renderers with the same mesh and material can share an item, and so a draw call, if they are also
        // similarly far away, seen by the same views, and either all mirrored or not. `batchKey` combines
        // these three.
        const uint32_t step = DrawList::DistanceStep(visible.distance);
        const uint32_t batchKey = step << BatchKeyStepShift | views << 1 | (drawable.mirrored ? 1 : 0);

        // Join this frame's last item with this material, if possible. There is one for even and one for odd
        // distance steps, because neighbouring objects often lie in successive steps.
        PreparedMaterial::FramePasses* passes =
            drawable.material && !drawable.skinned ? &drawable.material->plainPasses : nullptr;
        PreparedMaterial::FramePasses::Last* last = passes ? &passes->last[step & 1] : nullptr;
        const bool canJoin = last && last->mesh == drawable.mesh && last->batchKey == batchKey &&
                             passes->frame == m_frame && !drawable.block;
        if (canJoin) {
            // The renderers that have joined an item form a linked list (a chain). The item refers to the
            // list's first entry, and `last->chainEnd` is the last one.
            const bool isNewChain = last->chainEnd == FrameData::None;
            last->chainEnd = data.AddToChain(visible.index, lamps, last->chainEnd);
            if (isNewChain) m_items[last->item].chain = last->chainEnd;
        } else {
            AddNewItem(world, {visible.index, views, visible.distance}, batchKey, lamps, data);
        }
    }
}

/// Adds a renderer with bones, several materials or levels of detail.
[[gnu::noinline]] void VisibleSet::AddComplexRenderer(const DrawWorld& world,
                                                      DrawWorld::VisibleRenderer visible, uint32_t instance,
                                                      FrameData& data) {
    const DrawWorld::Drawable& drawable = world.DrawableAt(visible.index);
    Renderer& renderer = world.RendererAt(visible.index);
    SharedData shared(drawable, GpuMesh::Prepare(*drawable.mesh), instance, visible.views, visible.distance);

    if (SkinnedMeshRenderer* skinned = renderer.AsSkinned()) {
        shared.vertexArray = BlendedMesh::VertexArrayFor(*skinned, shared.gpu);
        const bool hasBones = shared.gpu.skinned && !skinned->Mesh()->bindPoses.empty();
        if (hasBones) {
            shared.bones = data.AddBones(*skinned);
        } else {
            // So far, the instance has the matrix of the renderer's anchor, which can be a bone. Use that of
            // the renderer's own object.
            WriteRows(skinned->Transform().WorldMatrix(), data.Instance(shared.instance).world);
        }
    }

    // The views differ if the mesh has levels of detail, or several sub-meshes: shadows may combine them into
    // one draw call.
    const bool isSameForAllViews = shared.gpu.parts.size() == 1 && !shared.gpu.hasCoarser;
    if (isSameForAllViews)
        AddParts(shared, renderer);
    else
        AddByView(shared, renderer, NearestDistance(world.BoundsAt(visible.index)));
}

/// Returns how far ahead of the camera the nearest visible part of the box is. A box that reaches into the
/// view from the side only becomes visible some way ahead, even if it begins right beside the camera.
float VisibleSet::NearestDistance(const Bounds& bounds) const {
    // For visible points, the plane that faces forward is the farthest of the three; see SetCameraPlanes().
    // So the largest distance counts.
    float nearest = 0;
    for (const Plane& plane : m_cameraPlanes) {
        const Vector3 n = plane.normal, e = bounds.extents;
        // How far the box reaches from its centre towards the plane.
        const float reach = std::abs(n.x) * e.x + std::abs(n.y) * e.y + std::abs(n.z) * e.z;
        nearest = std::max(nearest, std::abs(plane.DistanceTo(bounds.centre)) - reach);
    }
    return nearest;
}

/// Adds the renderer to each view that sees it, with the coarsest level of detail whose error isn't visible
/// there. In the camera's view, errors may be as large as Renderer::tolerance. In the shadow map, they may be
/// as large as two pixels, because shadows have soft edges. In the near part of the shadow map, meshes
/// without bones are limited to 1.2 pixels, or thin bars would lose their shadows.
void VisibleSet::AddByView(const SharedData& shared, const Renderer& renderer, float nearestDistance) {
    const float meshScale = LargestScale(renderer.Anchor().WorldMatrix());
    const bool isInShadowMap = shared.views > CameraBit;
    PreparedMaterial* shadowMaterial = isInShadowMap ? SharedShadowMaterial(shared, renderer) : nullptr;
    // In pixels: for the camera's view, and for the near and the far part of the shadow map.
    const float tolerances[] = {renderer.tolerance, shared.Skinned() ? 2 : 1.2f, 2};

    for (size_t i = 0; i < MostViews; ++i) {
        SharedData inView = shared;
        inView.views = shared.views & 1u << i;
        if (inView.views == 0) continue;

        const bool isCamera = i == CameraView;
        // The sun's views have no perspective, so a pixel covers the same size at every distance.
        const float distance = isCamera ? std::max(nearestDistance, 0.0f) : 1;
        inView.maxError = m_pixelSizes[i] * tolerances[i] * distance / meshScale;
        // Draw the shadows of all sub-meshes at once if one material can do that.
        if (!isCamera && shadowMaterial)
            AddPart(inView, *shared.gpu.combined, *shadowMaterial);
        else
            AddParts(inView, renderer);
    }
}

/// Adds all sub-meshes of a renderer that have a material.
void VisibleSet::AddParts(const SharedData& shared, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    const size_t parts = std::min(shared.gpu.parts.size(), materials.size());
    for (size_t i = 0; i < parts; ++i) {
        if (materials[i]) AddPart(shared, shared.gpu.parts[i], *PreparedMaterial::GetOrCreate(*materials[i]));
    }
}

/// Returns a material whose shadow pass can draw all sub-meshes (parts) at once, or null if their shadow
/// passes differ.
PreparedMaterial* VisibleSet::SharedShadowMaterial(const SharedData& shared, const Renderer& renderer) {
    const std::vector<Asset<Material>>& materials = renderer.SharedMaterials();
    if (!shared.gpu.combined || materials.size() < shared.gpu.parts.size()) return nullptr;

    PreparedMaterial* first = nullptr;
    for (size_t i = 0; i < shared.gpu.parts.size(); ++i) {
        if (!materials[i]) return nullptr;
        PreparedMaterial& prepared = *PreparedMaterial::GetOrCreate(*materials[i]);
        const PreparedMaterial::FramePasses& passes = prepared.PassesFor(shared.Skinned());
        if (passes.frame != m_frame) PreparePasses(prepared, shared.Skinned());

        if (!first) first = &prepared;
        // FindShadowPass() returns the same object for equal passes.
        if (!passes.shadow || passes.shadow != first->PassesFor(shared.Skinned()).shadow) return nullptr;
    }
    return first;
}

/// Finds the passes that draw the material in this frame, for plain or for skinned meshes.
void VisibleSet::PreparePasses(PreparedMaterial& prepared, bool skinned) {
    PreparedMaterial::FramePasses& passes = prepared.PassesFor(skinned);
    passes = {.frame = m_frame};
    // DrawWorld may keep a PreparedMaterial longer than its material exists.
    const bool isDestroyed = !prepared.material;
    if (isDestroyed) return;

    PreparedMaterial::Prepare(*prepared.material, m_frame);
    const bool isOpaque = prepared.queue <= LastOpaqueQueue;
    passes.pictureOrder = DrawList::SortKeyPart(prepared.queue, prepared.sortNumber);
    passes.picture = PreparePass(prepared, /*pass=*/0, skinned);
    // Without a working shader, draw with the fallback material, and cast no shadow.
    if (!passes.picture)
        passes.picture =
            PreparePass(PreparedMaterial::Prepare(*Material::Fallback(), m_frame), /*pass=*/0, skinned);
    else if (isOpaque)
        passes.shadow = FindShadowPass(prepared, skinned);
    if (prepared.isDeferred && isOpaque)
        passes.surface = PreparePass(prepared, static_cast<size_t>(prepared.surfacePass), skinned);
    // Without such a pass, `depthPass` is -1, and PreparePass() returns null.
    passes.depth = PreparePass(prepared, static_cast<size_t>(prepared.depthPass), skinned);
    if (passes.shadow) passes.shadowOrder = DrawList::SortKeyPart(passes.shadow->program->name);
}

/// Returns the material's shadow pass. For materials with equal shadow passes, returns the same object, so
/// that no state has to change between their items.
PreparedMaterial::Pass* VisibleSet::FindShadowPass(PreparedMaterial& prepared, bool skinned) {
    if (prepared.shadowPass < 0) return nullptr;
    PreparedMaterial::Pass* own = PreparePass(prepared, static_cast<size_t>(prepared.shadowPass), skinned);
    // A pass with uniforms can't be shared, because it draws with the material's own values.
    if (!own || !own->program->uniforms.empty()) return own;
    for (PreparedMaterial::Pass* other : m_shadowPasses) {
        if (other->program == own->program && other->state == own->state) return other;
    }
    m_shadowPasses.push_back(own);
    return own;
}

}  // namespace engine
