import type { Matrix, Point } from "./geometry";

export const IDENTITY_MATRIX: Matrix = Object.freeze([1, 0, 0, 1, 0, 0] as const);

export function isIdentityMatrix(matrix: Matrix): boolean {
  return matrix.every((value, index) => value === IDENTITY_MATRIX[index]);
}

export class SingularMatrixError extends Error {
  override readonly name = "SingularMatrixError";

  constructor(readonly matrix: Matrix) {
    super(`matrix is not invertible: [${matrix.join(", ")}]`);
  }
}

/** The transformation that applies `m` first and `n` after it. */
export function multiplyMatrices(m: Matrix, n: Matrix): Matrix {
  return [
    m[0] * n[0] + m[1] * n[2],
    m[0] * n[1] + m[1] * n[3],
    m[2] * n[0] + m[3] * n[2],
    m[2] * n[1] + m[3] * n[3],
    m[4] * n[0] + m[5] * n[2] + n[4],
    m[4] * n[1] + m[5] * n[3] + n[5],
  ];
}

/** The first matrix given is applied first. */
export function composeMatrices(...matrices: readonly Matrix[]): Matrix {
  return matrices.reduce(multiplyMatrices, IDENTITY_MATRIX);
}

export function invertMatrix(m: Matrix): Matrix {
  const [a, b, c, d, e, f] = m;
  const determinant = a * d - b * c;
  if (determinant === 0 || !Number.isFinite(determinant)) throw new SingularMatrixError(m);
  return [
    d / determinant,
    -b / determinant,
    -c / determinant,
    a / determinant,
    (c * f - d * e) / determinant,
    (b * e - a * f) / determinant,
  ];
}

export function transformPoint(m: Matrix, p: Point): Point {
  return { x: m[0] * p.x + m[2] * p.y + m[4], y: m[1] * p.x + m[3] * p.y + m[5] };
}

/** Like `transformPoint`, without the translation. */
export function transformVector(m: Matrix, v: Point): Point {
  return { x: m[0] * v.x + m[2] * v.y, y: m[1] * v.x + m[3] * v.y };
}

export function translationMatrix(tx: number, ty: number): Matrix {
  return [1, 0, 0, 1, tx, ty];
}

export function rotationAboutPoint(radians: number, centre: Point): Matrix {
  const cos = Math.cos(radians);
  const sin = Math.sin(radians);
  return composeMatrices(
    translationMatrix(-centre.x, -centre.y),
    [cos, sin, -sin, cos, 0, 0],
    translationMatrix(centre.x, centre.y),
  );
}

/** The factor by which lengths grow on average: the square root of the area's factor. */
export function matrixScale(m: Matrix): number {
  return Math.sqrt(Math.abs(m[0] * m[3] - m[1] * m[2]));
}

/** Whether a value read from elsewhere is a list of six finite numbers. */
export function isMatrix(value: unknown): value is Matrix {
  const isList = Array.isArray(value) || (ArrayBuffer.isView(value) && !(value instanceof DataView));
  const numbers = isList ? Array.from(value as ArrayLike<unknown>) : [];
  return numbers.length === 6 && numbers.every(Number.isFinite);
}
