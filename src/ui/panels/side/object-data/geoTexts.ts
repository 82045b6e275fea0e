import type { GeoPosition } from "@quorvel/measure/geo/regions";

/** To 2 decimals, without zeros at the end. */
export function shortNumber(value: number): string {
  return String(Number(value.toFixed(2)));
}

/** The grid values in the system's own unit, or why there are none. */
export function gridText({ east, north, unit, projected }: Omit<GeoPosition, "lat" | "lon" | "crs">): string {
  if (projected === "yes" && east !== null && north !== null) {
    const [x, y] = [east, north].map((metres) => shortNumber(metres / unit.toMetre));
    return `${x} E, ${y} N ${unit.name}`;
  }
  return projected === "unsupported" ? "projection not supported" : "geographic";
}

/** How far a map's two ways of being placed lie apart. */
export function gapText(metres: number): string {
  const distance = metres >= 10 ? Math.round(metres).toLocaleString("en-GB") : metres.toFixed(1);
  return `Matrix and points differ by ${distance} m; points used`;
}
