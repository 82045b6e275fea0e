import type { DisciplineGroup } from "./disciplines";

const MAX_NAME = 80;
/** Leaves room for a number behind a name that is taken. */
const MAX_NUMBERED_NAME = 74;

// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what no file name may hold.
const FORBIDDEN = /[\u0000-\u001f\u007f<>:"/\\|?*]/g;
/** Windows keeps these for devices, whatever follows the first dot. */
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** A name that every file system takes. */
export function safeFileName(text: string | null | undefined, fallback = "file"): string {
  const name = (text ?? "")
    .normalize("NFC")
    .replace(FORBIDDEN, " ")
    .replace(/\s+/g, " ")
    .trim()
    .replace(/^[. ]+/, "")
    .slice(0, MAX_NAME)
    .replace(/[. ]+$/, "")
    .replace(DEVICE, "$1_");
  return name || fallback;
}

function withoutPdf(name: string): string {
  return name.replace(/\.pdf$/i, "");
}

/** One file name a group, no two the same. `renames` holds the names that the user typed, by group. */
export function disciplineFileNames(
  drawingName: string,
  groups: readonly DisciplineGroup[],
  renames: ReadonlyMap<string, string> = new Map(),
): string[] {
  const base = safeFileName(withoutPdf(drawingName), "set");
  const taken = new Set<string>();
  return groups.map((group) => {
    const typed = renames.get(group.key);
    // Of a long name the end tells the files apart.
    const ending = ` - ${group.name}`;
    const wanted = typed ? withoutPdf(typed) : base.slice(0, Math.max(0, MAX_NAME - ending.length)).trimEnd() + ending;
    const name = freeName(safeFileName(wanted, safeFileName(group.name)), taken);
    taken.add(name.toLowerCase());
    return `${name}.pdf`;
  });
}

function freeName(name: string, taken: ReadonlySet<string>): string {
  let free = name;
  for (let copy = 2; taken.has(free.toLowerCase()); copy++) free = `${name.slice(0, MAX_NUMBERED_NAME)} (${copy})`;
  return free;
}
