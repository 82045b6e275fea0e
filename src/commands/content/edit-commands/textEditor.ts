import { commonTextFont, withFontFamily } from "@app/model/saved-tools";
import { appStore } from "@app/state/app-store";
import type { Rect } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { TextBlock } from "@quorvel/text/editing/text-blocks";
import { pageEditStore } from "../redaction-marks/store";

/** The family of the text tools that new texts followed last. */
let followedFamily: string | null = null;

/** Opens the text field on a text of the page. */
export function openTextEditor(page: PageIndex, block: TextBlock): void {
  const { bounds: box, style } = block;
  pageEditStore.set({ selected: null, path: null, editing: { page, block, box, style } });
}

/** Opens the text field in a box that was drawn for a new text. */
export function openNewTextBox(page: PageIndex, box: Rect): void {
  const family = commonTextFont(appStore.get().toolStyles);
  const followed = withFontFamily(pageEditStore.get().textStyle, family, followedFamily);
  followedFamily = followed.family;
  const { style } = followed;
  pageEditStore.set({ selected: null, path: null, textStyle: style, editing: { page, block: null, box, style } });
}

/** Closes it without a change. */
export function closeTextEditor(): void {
  pageEditStore.set({ editing: null });
}
