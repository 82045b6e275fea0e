import { authorSlug } from "../mergeLayers";

const SUFFIX = ".markups.xfdf";
const MAX_NAME = 255;
const OWN_NAME = /^[a-z0-9-]+$/;
/** Programs that synchronise folders put their words behind the name when two computers wrote the same file. */
const COPY_NAME = /^[a-z0-9-]+\.markups[^\\/]+\.xfdf$/;

/** "Level 2." for the drawing "Level 2.pdf". */
function startOf(drawing: string): string {
  return `${drawing.replace(/\.pdf$/i, "").replace(/[\\/:*?"<>|]/g, "-")}.`;
}

/** Whether a name is that of somebody's markups beside this drawing, such as "Level 2.ann-lee.markups.xfdf". */
export function isSideFileOf(drawing: string, name: string): boolean {
  const rest = restOf(drawing, name);
  return rest?.endsWith(SUFFIX) === true && OWN_NAME.test(rest.slice(0, -SUFFIX.length));
}

/** Whether a synchronising program set such a file aside, as in "Level 2.ann-lee.markups (conflicted copy).xfdf". */
export function isSideCopyOf(drawing: string, name: string): boolean {
  const rest = restOf(drawing, name);
  return rest !== null && !isSideFileOf(drawing, name) && COPY_NAME.test(rest);
}

function restOf(drawing: string, name: string): string | null {
  const start = startOf(drawing);
  if (name.length > MAX_NAME || name.includes("..") || !name.startsWith(start)) return null;
  return name.slice(start.length);
}

/** The person's file, or, when others have those names, the `count`th further one. */
export function sideFileName(drawing: string, person: string, count = 1): string {
  return `${startOf(drawing)}${authorSlug(person)}${count > 1 ? `-${count}` : ""}${SUFFIX}`;
}

/** For files that don't say whose they are. */
export function authorOfSideFile(name: string): string {
  return (
    name
      .replace(/\.markups[^.]*(?:\..*)?$/, "")
      .split(".")
      .at(-1) || "someone"
  );
}
