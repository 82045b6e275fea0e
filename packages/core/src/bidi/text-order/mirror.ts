import { MIRROR_PAIRS } from "./mirrorPairs.generated";

let mirrored: ReadonlyMap<number, number> | null = null;

/** The code point shown in its place in right-to-left text: itself unless it has a mirror image. */
export function mirrorChar(codePoint: number): number {
  mirrored ??= readPairs(MIRROR_PAIRS);
  return mirrored.get(codePoint) ?? codePoint;
}

function readPairs(text: string): Map<number, number> {
  return new Map(
    text.split(",").map((entry) => {
      const [from, to] = entry.split(":");
      return [Number.parseInt(from, 16), Number.parseInt(to, 16)];
    }),
  );
}
