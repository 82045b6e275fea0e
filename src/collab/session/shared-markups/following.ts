import { LEGEND_TABLE_KEY, MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import { isSameButFollowing } from "../../shared-folder/review/joinReviews";
import { markupIn } from "./inFile";

/**
 * Legends and labels of spaces are written anew on everybody's sheets as soon as somebody draws, which is nobody's change. The
 * server hears of it from whoever placed them.
 */
const KEYS: readonly string[] = [LEGEND_TABLE_KEY, MEASURING_KEYS.spaceLabel];

/** Whether the text of a markup is about one that follows the others. */
export function isFollowing(payload: string): boolean {
  return KEYS.some((key) => payload.includes(key));
}

/** The texts of one markup tell of the same choices by people. Fails for what can't be read. */
export function hasOnlyFollowed(id: string, before: string, now: string): boolean {
  if (!isFollowing(now)) return false;
  const [former, markup] = [markupIn({ id, payload: before }), markupIn({ id, payload: now })];
  return former !== undefined && markup !== undefined && isSameButFollowing(former, markup);
}
