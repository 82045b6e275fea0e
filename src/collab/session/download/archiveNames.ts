import { uniqueName } from "@app/model/uniqueName";

/** A name that every system takes: a path of plain names, parted by slashes. */
export function archiveName(name: string): string {
  const pieces = name.replaceAll("\\", "/").split("/");
  const kept = pieces.filter((piece) => !["", ".", ".."].includes(piece)).map(cleanPiece);
  return kept.join("/") || "file";
}

function cleanPiece(piece: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return piece.replace(/[<>:"|?*\u0000-\u001f]/g, "_").replace(/[. ]+$/, "") || "_";
}

/** The names as they are, but for those that stand before already, whatever their case: these get a number. */
export function distinctNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  return names.map((name) => uniqueName(name, taken));
}
