// What the aurora and the orb share.

/** The program of two shaders, or null; the console then tells why, under `name`. */
export function linkProgram(gl, name, vertex, fragment) {
  const program = gl.createProgram();
  const shaders = [[gl.VERTEX_SHADER, vertex], [gl.FRAGMENT_SHADER, fragment]].map(([type, source]) => {
    const shader = gl.createShader(type);
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
    return shader;
  });
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  console.error(`${name}: шейдер не собрался —`, ...shaders.map((shader) => gl.getShaderInfoLog(shader)), gl.getProgramInfoLog(program));
  return null;
}
