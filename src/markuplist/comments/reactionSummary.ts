import type { MarkupRow } from "@app/model/markupRow";

/** How many reactions a markup has, and the emoji given most often: of several the first one. Null without any. */
export function reactionSummary({
  reactions = [],
}: Pick<MarkupRow, "reactions">): { readonly total: number; readonly top: string } | null {
  const counts = new Map<string, number>();
  for (const { emoji } of reactions) counts.set(emoji, (counts.get(emoji) ?? 0) + 1);
  let [top] = counts.keys();
  for (const [emoji, count] of counts) if (count > counts.get(top)!) top = emoji;
  return top === undefined ? null : { total: reactions.length, top };
}
