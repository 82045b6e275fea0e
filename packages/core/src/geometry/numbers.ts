export function clamp(value: number, min: number, max: number): number {
  if (min > max) throw new RangeError(`clamp: min ${min} is greater than max ${max}`);
  return Math.min(Math.max(value, min), max);
}

/** Rounded to that many decimals; never a negative zero. */
export function roundTo(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale || 0;
}

export function degToRad(degrees: number): number {
  return (degrees * Math.PI) / 180;
}

export function radToDeg(radians: number): number {
  return (radians * 180) / Math.PI;
}

/** The angle folded into [0, 360). */
export function normaliseDegrees(degrees: number): number {
  return foldAngle(degrees, 360);
}

/** The angle folded into [0, 2π). */
export function normaliseRadians(radians: number): number {
  return foldAngle(radians, 2 * Math.PI);
}

function foldAngle(angle: number, fullTurn: number): number {
  const rest = angle % fullTurn;
  const folded = rest < 0 ? rest + fullTurn : rest;
  // A tiny negative rest rounds up to a full turn, and a full turn backwards leaves a negative zero.
  return folded === fullTurn || folded === 0 ? 0 : folded;
}

/** The normalised angle, pulled onto a multiple of `step` that lies within the tolerance. */
export function snapDegrees(angle: number, step = 90, tolerance = 0.5): number {
  if (!(step > 0)) throw new RangeError(`stepDegrees must be positive, got ${step}`);
  const normalised = normaliseDegrees(angle);
  const nearest = Math.floor(normalised / step + 0.5) * step;
  return Math.abs(normalised - nearest) <= tolerance ? normaliseDegrees(nearest) : normalised;
}
