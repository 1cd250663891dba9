/** Creates a graphics context on a new canvas, calls `ask` with it, and frees it at once. */
function askContext<Answer>(
  kind: "webgl" | "webgl2",
  ask: (context: WebGL2RenderingContext) => Answer,
): Answer | null {
  // An error thrown while the canvas or context is made, or inside `ask`, becomes null just as a
  // missing context does. Callers therefore have one value to handle for "no answer", and a probe
  // can't stop the page from loading.
  try {
    // Each probe needs a canvas of its own, because a canvas stays with the first kind of context
    // it gives: asked for "webgl2" after "webgl", it would return null even where both kinds work.
    // The canvas isn't added to the page, so nothing of it is seen.
    const canvas = document.createElement("canvas");
    // The cast is wider than the truth for "webgl", where the object is a WebGL 1 context. An
    // `ask` that is passed along with "webgl" must therefore keep to what WebGL 1 offers;
    // constants such as `MAX_3D_TEXTURE_SIZE` are undefined there.
    const context = canvas.getContext(kind) as WebGL2RenderingContext | null;
    // The browser gives null, without throwing, when it doesn't support this kind of context or
    // can't create one. `ask` isn't called then, so it can rely on having a context.
    if (!context) return null;
    // The answer has to be taken before the context is given up, since a lost context answers
    // `getParameter` with null. For the same reason `ask` should return a plain value, such as a
    // number or a boolean, and no object that belongs to the context.
    const answer = ask(context);
    // Browsers allow only a limited number of live contexts and may drop an old one to make room.
    // Waiting for garbage collection could thus cost a view on the page its picture. Where the
    // extension is missing, the optional call does nothing and the context lasts until it is
    // collected.
    context.getExtension("WEBGL_lose_context")?.loseContext();
    return answer;
  } catch {
    return null;
  }
}

/** Whether the page can draw with the graphics processor. */
export const WEBGL = {
  // Getting a context is the whole test, so the callback just returns true, and null from a failed
  // probe becomes false. The result isn't kept: each call makes a new canvas and context, so avoid
  // calling this in a loop or for every frame.
  isWebGLAvailable: () => askContext("webgl", () => true) ?? false,
  // This can be false where the check above is true. Volumes depend on this one, since 3D textures
  // and the shader's `sampler3D` need WebGL 2.
  isWebGL2Available: () => askContext("webgl2", () => true) ?? false,
};

/**
 * Null means that the limit isn't known yet. The value is shared by all volumes on the page.
 */
let volumeLimit: number | null = null;

/** The most voxels that a volume may have along an axis. */
export function getVolumeLimit(): number {
  // The right side runs only while the limit is null, so after one success later calls create no
  // context. A failed probe leaves null behind, and the next call tries again.
  volumeLimit ??= askContext("webgl2", (context) => {
    // The limit holds for width, height and depth separately, not for the total of voxels. If it
    // is 2048, an image of 2048 × 512 × 300 still passes the comparison in `qiv_3dvolume`, while
    // one with 2049 voxels along any axis is shown as cards.
    return context.getParameter(context.MAX_3D_TEXTURE_SIZE) as number;
  });
  // Without WebGL 2 the limit is 0. Any image that has voxels exceeds that, so `qiv_3dvolume`
  // falls back to cards without a separate check for support.
  return volumeLimit ?? 0;
}

/**
 * Casts a ray through a volume for every pixel, along the camera's line of sight. It runs from
 * where it enters the image's box to the face turned away from the camera. Places in the box are in
 * millimetres, with the centre of the first voxel at 0, 0, 0. An overlay is drawn in the box of its
 * image, and `u_todata` leads to its own voxels.
 */
export const VolumeRenderShader = {
  vertexShader: `
    out vec3 v_position;
    out vec4 v_nearpos;
    out vec4 v_farpos;

    void main() {
      // Two points on the line of sight: one beside the camera, and one a unit behind it. None lies
      // in front, since volumes can be smaller than a millimetre and stand close to the camera.
      mat4 toBox = inverse(modelViewMatrix);
      vec4 seen = modelViewMatrix * vec4(position, 1.0);
      v_nearpos = toBox * vec4(seen.xy, 0.0, seen.w);
      v_farpos = toBox * vec4(seen.xy, seen.w, seen.w);
      v_position = position;
      gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
    }`,

  fragmentShader: `
    precision highp float;
    precision mediump sampler3D;

    /** Voxels of the image along each axis. */
    uniform vec3 u_size;
    /** Voxels of the image in a millimetre along each axis. */
    uniform vec3 u_spacing;
    /** Turns a place in the box into a place in the data. Both run from 0 to 1. */
    uniform mat4 u_todata;
    /** 0 shows the largest value along the ray, 1 the first surface. */
    uniform int u_renderstyle;
    /**
     * The value of the surface, and the window of values. The volume's bytes from 0 to 255 stand
     * for values from 0 to 1.
     */
    uniform float u_renderthreshold;
    uniform vec2 u_clim;
    /** The value of intensity 0, which lies between the values of a signed overlay. */
    uniform float u_zero;
    /** Whether the values are labels, whose numbers say nothing about strength. */
    uniform bool u_haslabels;
    uniform sampler3D u_data;
    uniform sampler2D u_cmdata;
    uniform float u_opacity;
    /** The length of the ray's steps, in voxels. */
    uniform float u_stepsize;
    /**
     * The distance at which the slope of a surface is measured, as a part of the box along each
     * axis. It is a little more than the size of the larger voxels.
     */
    uniform vec3 u_reach;
    uniform vec3 u_boundsmin;
    uniform vec3 u_boundsmax;

    in vec3 v_position;
    in vec4 v_nearpos;
    in vec4 v_farpos;
    out vec4 pixel;

    const int REFINEMENT_STEPS = 4;
    const float ALPHA_CUT = 0.05;

    bool is_between(vec3 low, vec3 place, vec3 high) {
      return all(greaterThanEqual(place, low)) && all(lessThanEqual(place, high));
    }

    vec3 place_in_data(vec3 place) {
      return (u_todata * vec4(place, 1.0)).xyz;
    }

    /** Whether a place lies in the data, and in the part of the image that is shown. */
    bool is_inside(vec3 place) {
      return is_between(u_boundsmin, place, u_boundsmax) &&
        is_between(vec3(0.0), place_in_data(place), vec3(1.0));
    }

    float sample_3d_texture(vec3 place) {
      return is_inside(place) ? texture(u_data, place_in_data(place)).r : u_zero;
    }

    vec4 apply_colormap(float value) {
      return texture(u_cmdata, vec2((value - u_clim.x) / (u_clim.y - u_clim.x), 0.5));
    }

    bool is_visible(vec4 color) {
      return color.a >= ALPHA_CUT && color.a * u_opacity >= ALPHA_CUT;
    }

    /** Divides the step around a place into smaller ones, and gives the place of one of these. */
    vec3 refined(vec3 place, vec3 step, int part) {
      return place + (float(part) / float(REFINEMENT_STEPS) - 0.5) * step;
    }

    vec4 cast_mip(vec3 start, vec3 step, int steps) {
      float best = -1.0;
      vec3 found = start;
      for (int i = 0; i < steps; i++) {
        vec3 place = start + float(i) * step;
        float value = sample_3d_texture(place);
        if (value > best) {
          best = value;
          found = place;
        }
      }
      for (int part = 0; part < REFINEMENT_STEPS; part++) {
        best = max(best, sample_3d_texture(refined(found, step, part)));
      }
      return apply_colormap(best);
    }

    /**
     * The colour of a surface that is lit from the camera. It is the colour of the label there, or
     * of the strongest value nearby.
     */
    vec4 add_lighting(float value, vec3 place, vec3 ray) {
      vec3 gradient;
      float side = value < u_zero ? -1.0 : 1.0;
      float strongest = side * value;
      for (int axis = 0; axis < 3; axis++) {
        vec3 offset = vec3(0.0);
        offset[axis] = u_reach[axis];
        float before = sample_3d_texture(place - offset);
        float after = sample_3d_texture(place + offset);
        strongest = max(strongest, max(side * before, side * after));
        gradient[axis] = u_haslabels ? sign(before) - sign(after) : before - after;
      }
      float slope = length(gradient);
      float light = slope > 0.0 ? abs(dot(gradient / slope, ray)) : 1.0;
      vec4 color = apply_colormap(u_haslabels ? value : side * strongest);
      return vec4(color.rgb * light, color.a);
    }

    /** The colour of the first visible surface. The ray goes on through transparent ones. */
    vec4 cast_iso(vec3 start, vec3 step, int steps, vec3 ray) {
      float low = u_renderthreshold - 0.02 * (u_clim.y - u_clim.x);
      for (int i = 0; i < steps; i++) {
        vec3 place = start + float(i) * step;
        if (sample_3d_texture(place) <= low) continue;
        for (int part = 0; part < REFINEMENT_STEPS; part++) {
          vec3 surface = refined(place, step, part);
          // Outside there is no surface, whatever colour 0 would have.
          if (!is_inside(surface)) continue;
          float value = sample_3d_texture(surface);
          if (value >= u_renderthreshold && is_visible(apply_colormap(value))) {
            return add_lighting(value, surface, ray);
          }
        }
      }
      return vec4(0.0);
    }

    void main() {
      // From here on, places are in voxels.
      vec3 farpos = v_farpos.xyz / v_farpos.w * u_spacing;
      vec3 nearpos = v_nearpos.xyz / v_nearpos.w * u_spacing;
      vec3 end = v_position * u_spacing;
      vec3 ray = normalize(nearpos - farpos);

      // Going back along the ray, find where it starts: at the box's face or at the camera,
      // whichever comes first.
      vec3 toLowFaces = (-0.5 - end) / ray;
      vec3 toHighFaces = (u_size - 0.5 - end) / ray;
      vec3 toFaces = min(toLowFaces, toHighFaces);
      float distance = max(dot(nearpos - end, ray), max(toFaces.x, max(toFaces.y, toFaces.z)));
      vec3 front = end + ray * distance;

      int steps = int(-distance / u_stepsize + 0.5);
      if (steps < 1) discard;
      vec3 start = (front + 0.5) / u_size;
      vec3 step = (end - front) / u_size / float(steps);
      vec4 color = u_renderstyle == 0
        ? cast_mip(start, step, steps)
        : cast_iso(start, step, steps, ray);
      if (!is_visible(color)) discard;
      // The page's background doesn't shine through.
      pixel = vec4(color.rgb, 1.0);
    }`,
};
