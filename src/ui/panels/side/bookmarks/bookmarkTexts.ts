import type { IconName } from "@app/model/tool-registry/icons";
import { flattenOutline } from "@quorvel/editing/pages/navigation/outlines/editing";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";

export function bookmarkTitle({ title }: Pick<OutlineItem, "title">): string {
  return title || "Untitled";
}

/** Where a bookmark leads, as its row tells it. */
export interface TargetText {
  readonly text: string;
  /** It leads to no page that could be named. */
  readonly isWord?: boolean;
  readonly help?: string;
  readonly icon?: IconName;
}

export function targetText({ dest, uri, remote }: OutlineItem, labels: readonly string[]): TargetText {
  if (dest) return { text: labels[dest.page] ?? String(dest.page + 1) };
  if (remote) {
    const page = remote.page === null ? null : String(remote.page + 1);
    const help = `Opens ${remote.file}${page === null ? "" : `, page ${page}`}`;
    return { text: page ?? "file", isWord: page === null, help, icon: "otherFile" };
  }
  return { text: uri === null ? "no page" : "link", isWord: true };
}

/** A typed title on one line; null when it changes nothing. */
export function newTitle(typed: string, title: string): string | null {
  const text = typed.replace(/\s+/g, " ").trim();
  return text === "" || text === title ? null : text;
}

/** Asks about everything that goes: what lies inside a bookmark goes with it. */
export function deleteQuestion(targets: readonly OutlineItem[]): string {
  const all = new Set(targets.flatMap((target) => flattenOutline([target]).map(({ item }) => item.id))).size;
  if (targets.length > 1) return `Delete ${all} bookmarks?`;
  return all === 1
    ? `Delete ${bookmarkTitle(targets[0]!)}?`
    : `Delete ${bookmarkTitle(targets[0]!)} and the ${all - 1} inside it?`;
}

export type DropPlace = "before" | "inside" | "after";

/** `share` is how far down in the row the pointer is, from 0 to 1. */
export function dropPlaceAt(share: number): DropPlace {
  if (share < 0.3) return "before";
  return share > 0.7 ? "after" : "inside";
}
