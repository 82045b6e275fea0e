import { type AccountOrigin, isAccountOrigin } from "@app/model/hub/accounts";
import { isPlainObject } from "@quorvel/core/plainObject";

const UNSAVED = "quorvel-markup.unsaved";
const PAGE = "quorvel-markup.page";

/** A drawing that wasn't saved when its page ended. */
export interface LostDrawing {
  readonly name: string;
  /** Where its drafts lie: others may have the same name, and the same file. */
  readonly draftKey?: string;
  /** The id of its file in the library, for one that belongs there. */
  readonly libraryFile?: string;
  /** Where it lies in an account, which it is saved back to. */
  readonly account?: AccountOrigin;
  /** Its last changes were kept nowhere. */
  readonly isIncomplete?: boolean;
  /** No page could open it since. */
  readonly isAwaited?: boolean;
}

/** Whether the page before this one left drawings that will be opened again. */
export function hasLostDrawings(): boolean {
  return lostDrawings().length > 0;
}

/** The window's own storage outlives the page, and no other window sees it. */
export function lostDrawings(): readonly LostDrawing[] {
  try {
    const lost: unknown = JSON.parse(sessionStorage.getItem(UNSAVED) ?? "[]");
    return Array.isArray(lost) ? lost.map((one) => (typeof one === "string" ? { name: one } : one)).filter(isLost) : [];
  } catch {
    return [];
  }
}

function isLost(value: unknown): value is LostDrawing {
  if (!isPlainObject(value) || typeof value.name !== "string") return false;
  const { draftKey, libraryFile, account, isIncomplete = false, isAwaited = false } = value;
  const areTexts = [draftKey, libraryFile].every((text) => text === undefined || typeof text === "string");
  return (
    areTexts &&
    typeof isIncomplete === "boolean" &&
    typeof isAwaited === "boolean" &&
    (account === undefined || isAccountOrigin(account))
  );
}

let written: string | null = null;

export function noteUnsaved(drawings: readonly LostDrawing[]): void {
  const text = JSON.stringify(drawings);
  if (text === written) return;
  written = text;
  try {
    sessionStorage.setItem(UNSAVED, text);
  } catch {
    // The drafts come back all the same when the person opens the drawing.
  }
}

/** Leaves the name of this page in the window's storage, and gives that of the page before. */
export function notePage(name: string): string | null {
  try {
    const before = sessionStorage.getItem(PAGE);
    sessionStorage.setItem(PAGE, name);
    return before;
  } catch {
    return null;
  }
}
