import type { SaveKind } from "@quorvel/core/bridge/files";

/** The name that a Save dialog offers for a drawing. */
export function suggestedFileName(drawing: string, kind: SaveKind): string {
  const base = drawing
    .replace(new RegExp(`\\.(?:pdf|xfdf|zip|${kind})$`, "i"), "")
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, "_")
    .trim();
  return `${base || "drawing"}.${kind}`;
}

export function withExtension(path: string, kind: SaveKind): string {
  return path.toLowerCase().endsWith(`.${kind}`) ? path : `${path}.${kind}`;
}
