import type { SessionMarkup } from "../protocol/sessionRecords";
import type { SessionFacts } from "./sessionFacts";

/**
 * Who may have deleted a markup of this person's while they were away, by the session's log. It names pages and no markups:
 * only those count who may delete what others drew. Empty where the log tells of nobody.
 */
export function whoDeleted(
  { page }: SessionMarkup,
  { info, attendees, activity }: SessionFacts,
  person: string,
): readonly string[] {
  const mayDelete = (id: string) =>
    id === info.owner || attendees.some((one) => one.id === id && one.permissions.includes("fullControl"));
  const leftAt = activity.findLastIndex(({ kind, by }) => kind === "left" && by === person);
  const deletions = activity
    .slice(leftAt + 1)
    .filter((entry) => entry.kind === "markup-deleted" && entry.page === page);
  return [...new Set(deletions.map(({ by }) => by))].filter((id) => id !== person && mayDelete(id));
}
