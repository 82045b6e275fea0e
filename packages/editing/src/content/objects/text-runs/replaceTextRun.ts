import type { Colour } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { encodeForStandardFace, standardFaceResource } from "../../fonts/standardFaces";
import { checkContentIsWhole, editablePageResources } from "../../stream/streamData";
import { withReplacements } from "../object-edits/objectEdit";
import { isolateTextShow, refuseClippingText } from "../object-edits/textShows";
import { findObject, takePageState, writePageState } from "../page-objects/pageState";
import { showWithGaps } from "./keptGaps";

export interface RunEdit {
  /** In the units of the text, as `fontSize` of the object. */
  readonly size?: number;
  /** A standard font. */
  readonly face?: string;
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly colour?: Colour;
}

export interface RunEditResult {
  /** Whether a standard font took the place of the text's own, which can't show the new text. */
  readonly substituted: boolean;
  /** The standard font that the text has now; null when it kept its own. */
  readonly face: string | null;
  /** Letters that the standard font lacks too. A question mark stands in their place. */
  readonly missing: readonly string[];
}

/** Changes what one text object shows, and how. */
export function replaceTextRun(
  document: PDFDocument,
  index: PageIndex,
  id: string,
  text: string,
  edit: RunEdit = {},
): RunEditResult {
  const state = takePageState(document, index);
  checkContentIsWhole(state.page);
  const item = findObject(state, id, "text");
  refuseClippingText(item);
  const { font, fontName, size } = item.state;
  const { colour, bold, italic } = edit;
  const isRestyled = bold !== undefined || italic !== undefined;
  const wanted = edit.face ?? (isRestyled ? standardSubstituteFont(font.baseFont, bold, italic) : null);
  const own = wanted === null ? font.encode(text) : null;
  const face = own ? null : (wanted ?? standardSubstituteFont(font.baseFont));
  const isFontSet = face !== null || edit.size !== undefined;
  const setFont = () => ({
    name: face === null ? fontName : standardFaceResource(document, editablePageResources(state.page), face),
    size: edit.size ?? size,
  });
  const encode = (part: string) =>
    (face === null ? font.encode(part) : encodeForStandardFace(face, part).bytes) ?? new Uint8Array();
  const operation = state.ops[item.index];
  const show = showWithGaps(operation, item, text, encode);
  const changed = isolateTextShow(operation, item, { show, colour, ...(isFontSet && { font: setFont() }) });
  writePageState(state, withReplacements(state.ops, new Map([[item.index, changed]])));
  const missing = face === null ? [] : encodeForStandardFace(face, text).missing;
  return { substituted: face !== null && wanted === null, face, missing };
}

const FAMILIES = [
  {
    names: /times|serif|roman|georgia|garamond/,
    except: /sans/,
    faces: "Times-Roman Times-Bold Times-Italic Times-BoldItalic",
  },
  { names: /courier|mono|consol/, faces: "Courier Courier-Bold Courier-Oblique Courier-BoldOblique" },
  { names: /(?:)/, faces: "Helvetica Helvetica-Bold Helvetica-Oblique Helvetica-BoldOblique" },
];

/** The standard font that comes closest to a font. What isn't given is read from the font's name. */
export function standardSubstituteFont(baseFont: string, bold?: boolean, italic?: boolean): string {
  const name = baseFont.toLowerCase();
  const isBold = bold ?? /bold|black|heavy|semibold/.test(name);
  const isItalic = italic ?? /italic|oblique/.test(name);
  const family = FAMILIES.find(({ names, except }) => names.test(name) && !except?.test(name)) ?? FAMILIES[2];
  return family.faces.split(" ")[(isBold ? 1 : 0) + (isItalic ? 2 : 0)];
}
