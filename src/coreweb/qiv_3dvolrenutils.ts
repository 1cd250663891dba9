/** Creates a context on a canvas of its own, asks it, and gives it back at once. */
function askContext<Answer>(
  kind: "webgl" | "webgl2",
  ask: (context: WebGL2RenderingContext) => Answer,
): Answer | null {
  try {
    const canvas = document.createElement("canvas");
    const context = canvas.getContext(kind) as WebGL2RenderingContext | null;
    if (!context) return null;
    const answer = ask(context);
    context.getExtension("WEBGL_lose_context")?.loseContext();
    return answer;
  } catch {
    return null;
  }
}

/** Whether the page can draw with the graphics processor. */
export const WEBGL = {
  isWebGLAvailable: () => askContext("webgl", () => true) ?? false,
  isWebGL2Available: () => askContext("webgl2", () => true) ?? false,
};

let volumeLimit: number | null = null;

/** The most voxels that a volume may have along an axis. */
export function getVolumeLimit(): number {
  volumeLimit ??= askContext("webgl2", (context) => {
    return context.getParameter(context.MAX_3D_TEXTURE_SIZE) as number;
  });
  return volumeLimit ?? 0;
}

/**
 * Casts a ray through a volume for every pixel, along the camera's line of sight, from where it
 * enters the image's box to the face turned away from the camera. The box's own places are in
 * millimetres, with the centre of the first voxel at 0, 0, 0. An overlay is drawn in the box of its
 * image, and only looked up where that has it.
 */
export const VolumeRenderShader = {
  vertexShader: `
    out vec3 v_position;
    out vec4 v_nearpos;
    out vec4 v_farpos;

    void main() {
      // Two points on the line of sight: beside the camera, since volumes can be smaller than a
      // millimetre and stand close before it, and one unit behind.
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

    /** Voxels of the image along each axis, and in a millimetre. */
    uniform vec3 u_size;
    uniform vec3 u_spacing;
    /** From places in the box to those in the data, both from 0 to 1. */
    uniform mat4 u_todata;
    /** 0 the largest value along the ray, 1 the first surface. */
    uniform int u_renderstyle;
    /** Values run from 0 to 1, as the bytes of the volume do from 0 to 255. */
    uniform float u_renderthreshold;
    uniform vec2 u_clim;
    /** Stands for the intensity 0 of an overlay, on both sides of which there may be values. */
    uniform float u_zero;
    /** The values are labels: their numbers say nothing about strength. */
    uniform bool u_haslabels;
    uniform sampler3D u_data;
    uniform sampler2D u_cmdata;
    uniform float u_opacity;
    /** In voxels. */
    uniform float u_stepsize;
    /** How far surfaces look around for their slope: a little more than the larger voxels. */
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

    /** Whether the data reach there, and the part of them that shows. */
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

    /** A place within a step, from half a step before it on. */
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
     * Lit from the camera. The colour is that of the label at the surface, or of the strongest value
     * near it.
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

    /** The first surface with a colour: a ray goes on through what is transparent. */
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
      // From here on in voxels.
      vec3 farpos = v_farpos.xyz / v_farpos.w * u_spacing;
      vec3 nearpos = v_nearpos.xyz / v_nearpos.w * u_spacing;
      vec3 end = v_position * u_spacing;
      vec3 ray = normalize(nearpos - farpos);

      // Back along the ray, the box or the camera comes first.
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
