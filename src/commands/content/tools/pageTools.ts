/*
 * Maps tool names to makers, so that each taking of a tool gets a new one. Three of them share
 * `AddTextTool` and differ in name, size and the function that receives page and box. That
 * function opens a text box, asks for a picture or stores a snip.
 */
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import type { ToolText } from "@quorvel/tools/drawing/placement/toolText";
import { openNewTextBox } from "../edit-commands/textEditor";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { AddTextTool } from "./addTextTool";
import { ContentEditTool } from "./contentEditTool";
import { NEW_TEXT_SIZE } from "./draggedBoxes";
import { makeRedactTool } from "./redactTool";

type ToolMaker = (quadsBetween: ToolText["quadsBetween"]) => Tool;

/** The tools that work on what a page shows, by name. */
export const PAGE_TOOLS: Readonly<Partial<Record<ToolKind, ToolMaker>>> = {
  redact: makeRedactTool,
  contentEdit: () => new ContentEditTool(),
  addText: () => new AddTextTool("addText", NEW_TEXT_SIZE, openNewTextBox),
  // The size is declared further down, which works because it is read when the maker runs.
  addImage: () => new AddTextTool("addImage", NEW_IMAGE_SIZE, addImage),
  snip: () => new AddTextTool("snip", { width: 0, height: 0 }, snip),
};

const NEW_IMAGE_SIZE = { width: 144, height: 108 };
const LEAST_SNIP = 4;

function addImage(page: PageIndex, box: Rect): void {
  // Remembered before the import, since another drawing may be in front by the time it is done.
  const drawing = frontDrawing();
  import("../picture-and-snip/pictureCommands")
    .then(({ pickImageToAdd }) => {
      assertInFront(drawing);
      pickImageToAdd(page, box);
    })
    .catch((error) => reportEngineFailure("Add image", error));
}

function snip(page: PageIndex, rect: Rect): void {
  // Both sides count: 4 by 4 is taken, 40 by 3 isn't, and a smaller box leaves an earlier snip as
  // it was.
  if (rectWidth(rect) >= LEAST_SNIP && rectHeight(rect) >= LEAST_SNIP) pageEditStore.set({ snip: { page, rect } });
}
