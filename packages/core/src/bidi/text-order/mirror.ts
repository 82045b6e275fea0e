import { MIRROR_PAIRS } from "./mirrorPairs.generated";

let mirrored: ReadonlyMap<number, number> | null = null;

/** The code point shown in its place in right-to-left text: itself unless it has a mirror image. */
export function mirrorChar(codePoint: number): number {
  mirrored ??= readPairs(MIRROR_PAIRS);
  return mirrored.get(codePoint) ?? codePoint;
}

/** Of the same length: what has a mirror image is a single UTF-16 unit, and so is that image. */
export function mirrorText(text: string): string {
  return text.replace(/./gs, (unit) => String.fromCharCode(mirrorChar(unit.charCodeAt(0))));
}

function readPairs(text: string): Map<number, number> {
  return new Map(
    text.split(",").map((entry) => {
      const [from, to] = entry.split(":");
      return [Number.parseInt(from, 16), Number.parseInt(to, 16)];
    }),
  );
}
