import { appStore } from "@app/state/app-store/appStore";
import type { Turn } from "@app/state/drawing/turns";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { deleteTextBlock, editTextBlock } from "@quorvel/text/editing/blockEdits/blockEdits";
import { isLinkOnly, textEditRefusal } from "@quorvel/text/editing/blockEdits/refusal";
import { checkTextBlockFit } from "@quorvel/text/editing/text-blocks/blockFit";
import { listTextBlocks } from "@quorvel/text/editing/text-blocks/listTextBlocks";
import type { BlockEdit, TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import type { WrittenText } from "@quorvel/text/editing/textWriter/textWriter";
import { removeWordLinks } from "@quorvel/text/editing/textWriter/uriLinks";
import {
  announceFaceSubstitution,
  objectAnchor,
  type ReselectPoint,
  runContentCommand,
  selectObjectAt,
} from "../contentCommands";
import { canEditText, isScannedText } from "./scannedText";
import { isBlock } from "./textEditor";
import { loadTextFaces } from "./textFaces";

/** A change of one text, which is one step of the drawing's history. */
export interface TextChange {
  readonly label: string;
  readonly page: PageIndex;
  /** Gets ready before anything changes, and tells why it can't be done. */
  readonly prepare?: (document: PDFDocument) => Promise<string | null> | string | null;
  /** Gives what it has written, which is then chosen. */
  readonly write: (document: PDFDocument) => WrittenText | null | Promise<null>;
  /** What is chosen when nothing is given. */
  readonly reselect?: ReselectPoint;
}

/** `onTurn` is called once nothing else can come before the change. `within` is the turn of a caller that has one. */
export async function changeText(
  { label, page, prepare, write, reselect }: TextChange,
  { onTurn, within }: { readonly onTurn?: () => void; readonly within?: Turn } = {},
): Promise<boolean> {
  const texts: (WrittenText | null)[] = [];
  const { tool } = appStore.get();
  const refuse = (document: PDFDocument) => {
    onTurn?.();
    return prepare?.(document) ?? null;
  };
  const isDone = await runContentCommand(label, async (document) => texts.push(await write(document)), {
    ...{ refuse, reselect, within },
  });
  const [written] = texts;
  if (!isDone || !written) return isDone;
  announceFaceSubstitution(written);
  await selectObjectAt({ page, at: rectCentre(written.bounds), kind: "text" }, tool);
  return true;
}

const NO_ROOM = "Not enough room below this paragraph. It was left as it was.";

interface EditOptions {
  /** It must not cover what it doesn't cover yet. */
  readonly needsRoom?: boolean;
}

/** Writes a text of the page anew. */
export function blockChange(
  label: string,
  block: TextBlock,
  edit: BlockEdit,
  { needsRoom = false }: EditOptions = {},
): TextChange {
  if (isScannedText(block) && !isLinkOnly(edit)) return scanChange(label, block, edit);
  let now = block;
  return {
    label,
    page: block.page,
    async prepare(document) {
      now = blockAsItIs(document, block);
      const style = { ...block.style, ...edit.style };
      await loadTextFaces(document, edit.text ?? block.text, style).catch(() => {}); // written with what is there
      const refusal = textEditRefusal(document, now, edit);
      if (refusal !== null) return refusal;
      return needsRoom && !checkTextBlockFit(document, now, edit).fits ? NO_ROOM : null;
    },
    write: (document) => editTextBlock(document, now, edit),
  };
}

const SCAN_STYLE = ["family", "size", "colour", "bold", "italic"] as const;

/** Changes words in the picture of a scan, and what is searched with them. Words without text go. */
function scanChange(label: string, block: TextBlock, { text, style, width }: BlockEdit): TextChange {
  const isRestyled = SCAN_STYLE.some((key) => style && key in style);
  const reselect = { page: block.page, at: objectAnchor(block), kind: "text" } as const;
  return {
    label,
    page: block.page,
    reselect,
    prepare() {
      if (width !== undefined || !canEditText(block)) return "A scan edit needs OCR runs of one word each.";
      const isDone = text !== undefined || isRestyled;
      return isDone ? null : "On a scan only the font, size and colour of a text can be changed, and bold and italic.";
    },
    async write(document) {
      const { editScanText } = await import("../scan-words/editScanText");
      const now = blockAsItIs(document, block);
      await editScanText(document, now, text ?? now.text, isRestyled ? { ...now.style, ...style } : null);
      return null;
    },
  };
}

/** On a scan the ink goes as well. */
export function deletion(block: TextBlock): TextChange {
  const label = "Delete from page";
  if (isScannedText(block)) return scanChange(label, block, { text: "" });
  return {
    label,
    page: block.page,
    write(document) {
      const now = blockAsItIs(document, block);
      deleteTextBlock(document, now);
      removeWordLinks(document, pageByIndex(document, now.page), now.bounds);
      return null;
    },
  };
}

function blockAsItIs(document: PDFDocument, block: TextBlock): TextBlock {
  const now = listTextBlocks(document, block.page).find((object) => isBlock(object, block));
  if (!now) throw new Error("the text on the page has changed meanwhile");
  return now;
}
