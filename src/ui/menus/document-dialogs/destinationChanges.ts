import { bytesForEdit } from "@app/commands/pages/command-frame/drawingBytes";
import { op } from "@app/commands/pages/command-frame/op";
import { reopenWith } from "@app/commands/pages/command-frame/reopening";
import { countText } from "@app/model/wording";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { messageOf } from "@quorvel/core/messageOf";
import {
  type DestinationChange,
  type DestinationEdit,
  type DestinationEntry,
  editDestinations,
} from "@quorvel/editing/pages/navigation/named-destinations/namedDestinations";

export type ChangeOutcome =
  | { readonly kind: "done"; readonly edit: DestinationEdit }
  /** The drawing was left as it is. */
  | { readonly kind: "refused"; readonly reason: string }
  /** The person has been told already. */
  | { readonly kind: "failed" }
  | { readonly kind: "forbidden" };

/** Changes a destination of the drawing in front, as one step that can be undone. */
export async function changeDestination(label: string, change: DestinationChange): Promise<ChangeOutcome> {
  if (sessionRefuses("saveCopy")) return { kind: "forbidden" };
  let outcome: ChangeOutcome = { kind: "failed" };
  const isDone = await op(label, async () => {
    const bytes = await bytesForEdit();
    let edit: DestinationEdit;
    try {
      edit = await editDestinations(bytes, [change], { thisFile: frontDrawing()?.name });
    } catch (error) {
      outcome = { kind: "refused", reason: messageOf(error) };
      return;
    }
    await reopenWith(label, edit.bytes);
    outcome = { kind: "done", edit };
  });
  return isDone ? outcome : { kind: "failed" };
}

/** What leads to a destination. */
export function usesText({ uses, bookmarks }: Pick<DestinationEntry, "uses" | "bookmarks">): string {
  const texts = [uses > 0 && countText(uses, "link"), bookmarks > 0 && countText(bookmarks, "bookmark")];
  return texts.filter(Boolean).join(", ") || "none";
}

export function renamedText({
  linksChanged: links,
  bookmarksChanged: bookmarks,
}: Pick<DestinationEdit, "linksChanged" | "bookmarksChanged">): string {
  const nowUse = (count: number, thing: string) => {
    return `${countText(count, thing)} now ${count === 1 ? "uses" : "use"} the new name.`;
  };
  if (links > 0 && bookmarks > 0) {
    const follow = `${countText(bookmarks, "bookmark")} ${bookmarks === 1 ? "follows" : "follow"}.`;
    return `Renamed. ${nowUse(links, "link")} ${follow}`;
  }
  if (links > 0) return `Renamed. ${nowUse(links, "link")}`;
  return bookmarks > 0 ? `Renamed. ${nowUse(bookmarks, "bookmark")}` : "Renamed.";
}

export function deletedText({ linksOrphaned }: Pick<DestinationEdit, "linksOrphaned">): string {
  return linksOrphaned > 0 ? `Deleted. ${countText(linksOrphaned, "link")} no longer go anywhere.` : "Deleted.";
}
