import { findSetEntryByLink, relativeSetPath } from "@app/model/drawing-set/set-file/setPaths";
import { isRelativePdfPath } from "@quorvel/core/links/linkAddress";
import type { LinkTarget, PagePlace } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { drawingSetState, type SetMember, setEntryPaths } from "../open-set/openSet";

/** How links lead from one drawing to another. */

/** A sheet of the drawing in front, or of a drawing of the set. */
export interface LinkedSheet {
  /** Null without a set. */
  readonly member: SetMember | null;
  readonly page: PageIndex;
}

/**
 * The target of a link between two sheets; null where no link leads: to a file outside the folder of the drawing that has the
 * link, or to one whose name an earlier drawing of the set has, too.
 */
export function linkTargetBetween(from: LinkedSheet, to: LinkedSheet, at: PagePlace | null): LinkTarget | null {
  const [path, targetPath] = [pathOf(from), pathOf(to)];
  if (path === null || targetPath === null) return null;
  if (from.member === to.member) return { kind: "page", page: to.page, at };
  const file = relativeSetPath(path, targetPath);
  if (file === null || !isRelativePdfPath(file)) return null;
  const target = { kind: "remote", file, page: to.page } as const;
  return sheetOfLink(from, target)?.member === to.member ? target : null;
}

/** Null for a drawing that has left the set. */
function pathOf({ member }: LinkedSheet): string | null {
  return member ? (setEntryPaths()[drawingSetState().members.indexOf(member)] ?? null) : "";
}

/** The sheet that a link on one of the set's sheets leads to; null for one that leads elsewhere. */
export function sheetOfLink({ member }: LinkedSheet, target: LinkTarget): LinkedSheet | null {
  if (target.kind === "page") return { member, page: target.page };
  if (target.kind !== "remote" || !member) return null;
  const { members } = drawingSetState();
  const entry = findSetEntryByLink(setEntryPaths(), members.indexOf(member), target.file);
  return entry < 0 ? null : { member: members[entry]!, page: target.page };
}
