/** The shaders. Each switch is a uniform from 0 (off) to 1 (on). */

const SKY = `
  uniform vec3 sunDirection;
  uniform float sky, time, wind;

  vec3 skyColour(vec3 direction) {
    vec3 plain = vec3(0.62, 0.71, 0.78);
    float height = clamp(direction.y, 0.0, 1.0);
    vec3 painted = mix(vec3(1.0, 0.80, 0.62), vec3(0.25, 0.50, 0.86), pow(height, 0.45));
    float toSun = max(dot(direction, sunDirection), 0.0);
    painted += vec3(1.0, 0.72, 0.4) * (pow(toSun, 24.0) * 0.35 + smoothstep(0.9985, 0.999, toSun));
    return mix(plain, painted, sky);
  }`;

export const SKY_VERTEX = `
  uniform vec3 forward, across, upward;
  out vec3 ray;
  void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4.0 - 1.0;
    ray = forward + across * corner.x + upward * corner.y;
    gl_Position = vec4(corner, 1.0, 1.0);
  }`;

export const SKY_FRAGMENT = `${SKY}
  in vec3 ray;
  out vec4 colour;
  void main() {
    vec3 direction = normalize(ray);
    vec3 seen = skyColour(direction);
    if (direction.y > 0.03) {
      vec2 place = floor(direction.xz / direction.y * 5.0 + time * 0.12 * wind);
      float cloud = fract(sin(dot(floor(place / 2.0), vec2(12.9898, 78.233))) * 43758.5453);
      seen = mix(seen, vec3(1.0, 0.95, 0.9), step(0.78, cloud) * 0.75 * sky * smoothstep(0.03, 0.2, direction.y));
    }
    colour = vec4(seen, 1.0);
  }`;

const SWAYED = `
  uniform float time, wind;
  vec3 swayed(vec3 place, float sway) {
    float push = sin(time * 2.2 + place.x * 0.7 + place.z * 0.5) + 0.5 * sin(time * 5.1 + place.z * 1.3);
    return place + vec3(push, 0.3 * push, push * 0.6) * 0.14 * sway * wind;
  }`;

export const LAND_VERTEX = `${SWAYED}
  uniform mat4 toScreen, toLight;
  in vec3 position, normal, picture;
  in float sway;
  out vec3 place, side, inPicture, inLight;
  void main() {
    place = swayed(position, sway);
    side = normal;
    inPicture = picture;
    inLight = (toLight * vec4(place + normal * 0.06, 1.0)).xyz * 0.5 + 0.5;
    gl_Position = toScreen * vec4(place, 1.0);
  }`;

export const SHADOW_VERTEX = `${SWAYED}
  uniform mat4 toLight;
  in vec3 position;
  in float sway;
  void main() { gl_Position = toLight * vec4(swayed(position, sway), 1.0); }`;

export const SHADOW_FRAGMENT = 'void main() {}';

const AIR = `${SKY}
  uniform vec3 eye;
  uniform float fog;
  vec3 throughAir(vec3 seen, vec3 place) {
    vec3 away = place - eye;
    float thickness = smoothstep(17.0, 46.0, length(away)) * 0.97 * fog;
    return mix(seen, skyColour(normalize(vec3(away.x, 0.0, away.z))), thickness);
  }`;

export const LAND_FRAGMENT = `${AIR}
  uniform sampler2DArray blocks;
  uniform sampler2DShadow shadows;
  uniform vec3 lamp;
  uniform float texturing, lighting, shadow, lampLayer;
  in vec3 place, side, inPicture, inLight;
  out vec4 colour;

  float sunlit() {
    if (any(greaterThan(abs(inLight - 0.5), vec3(0.5)))) return 1.0;
    return mix(1.0, texture(shadows, vec3(inLight.xy, inLight.z - 0.001)), shadow);
  }

  void main() {
    vec3 drawn = texture(blocks, inPicture).rgb;
    vec3 plain = textureLod(blocks, inPicture, 4.0).rgb;
    vec3 seen = mix(plain, drawn, texturing);
    if (abs(inPicture.z - lampLayer) < 0.5) {
      colour = vec4(throughAir(seen * 1.25, place), 1.0);
      return;
    }
    float sun = sunlit();
    vec3 flatLight = vec3(0.9 + 0.1 * side.y - 0.05 * abs(side.x)) * mix(0.55, 1.0, sun);
    vec3 sunLight = vec3(0.42, 0.46, 0.62) + vec3(1.25, 0.92, 0.58) * max(dot(side, sunDirection), 0.0) * sun;
    vec3 toLamp = lamp - place;
    sunLight += vec3(1.0, 0.62, 0.25) * 1.1 * pow(max(1.0 - length(toLamp) / 6.0, 0.0), 2.0);
    colour = vec4(throughAir(seen * mix(flatLight, sunLight, lighting), place), 1.0);
  }`;

export const WATER_VERTEX = `
  uniform mat4 toScreen;
  uniform float level;
  out vec3 place;
  void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2.0 - 1.0;
    place = vec3(corner.x * 34.0, level, corner.y * 34.0);
    gl_Position = toScreen * vec4(place, 1.0);
  }`;

export const WATER_FRAGMENT = `${AIR}
  uniform float water;
  in vec3 place;
  out vec4 colour;
  void main() {
    vec2 spot = floor(place.xz * 4.0) / 4.0;
    vec2 slope = vec2(
      sin(spot.x * 1.7 + time * 1.6) + sin((spot.x + spot.y) * 2.9 - time * 2.1),
      cos(spot.y * 1.9 - time * 1.4) + cos((spot.x - spot.y) * 2.3 + time * 1.9)
    ) * 0.07;
    vec3 toEye = normalize(eye - place);
    vec3 up = normalize(vec3(slope.x, 1.0, slope.y));
    vec3 mirrored = reflect(-toEye, up);
    float mirror = 0.2 + 0.8 * pow(1.0 - max(dot(toEye, up), 0.0), 3.0);
    vec3 wet = mix(vec3(0.06, 0.34, 0.46), skyColour(normalize(vec3(mirrored.x, abs(mirrored.y), mirrored.z))), mirror);
    wet += vec3(1.0, 0.85, 0.6) * pow(max(dot(mirrored, sunDirection), 0.0), 90.0) * 1.5;
    vec3 seen = mix(vec3(0.25, 0.45, 0.78), wet, water);
    colour = vec4(throughAir(seen, place), mix(1.0, 0.55 + 0.45 * mirror, water));
  }`;

export const PICTURE_VERTEX = `
  out vec2 spot;
  void main() {
    spot = vec2(gl_VertexID & 1, gl_VertexID >> 1) * 2.0;
    gl_Position = vec4(spot * 2.0 - 1.0, 0.0, 1.0);
  }`;

/** Blurs the bright parts. Runs twice: first across, then down. */
export const GLOW_FRAGMENT = `
  uniform sampler2D picture;
  uniform vec2 spread;
  uniform float threshold;
  in vec2 spot;
  out vec4 colour;
  void main() {
    vec3 sum = vec3(0.0);
    float total = 0.0;
    for (int tap = -8; tap <= 8; tap += 1) {
      float weight = exp(-float(tap * tap) / 24.0);
      vec3 seen = texture(picture, spot + spread * float(tap)).rgb;
      sum += seen * smoothstep(threshold, threshold + 0.25, max(seen.r, seen.g)) * weight;
      total += weight;
    }
    colour = vec4(sum / total, 1.0);
  }`;

export const FINAL_FRAGMENT = `
  uniform sampler2D picture, glow;
  uniform float bloom;
  in vec2 spot;
  out vec4 colour;
  void main() {
    vec3 seen = texture(picture, spot).rgb;
    vec3 lit = 1.0 - (1.0 - seen) * (1.0 - texture(glow, spot).rgb * 0.9);
    float edge = 1.0 - 0.35 * dot(spot - 0.5, spot - 0.5) * 2.0;
    colour = vec4(mix(seen, lit * edge, bloom), 1.0);
  }`;
