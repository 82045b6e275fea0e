/*
 * Puts together one constant string, the theme part that `toPptx` stores beside its slide master.
 * It is built once when the module loads: the colour table becomes scheme elements, and the small
 * fill, line and effect pieces are repeated into the style lists.
 */
import { XML_HEAD } from "../officePackage";

const NAME = "Quorvel";

/**
 * The order counts: the format wants these colours in this sequence, and `Object.entries` keeps
 * it.
 */
const COLOURS = {
  dk1: "000000",
  lt1: "FFFFFF",
  dk2: "1F2937",
  lt2: "F3F4F6",
  accent1: "1D6FD8",
  accent2: "D97706",
  accent3: "059669",
  accent4: "DC2626",
  accent5: "7C3AED",
  accent6: "0891B2",
  hlink: "1D6FD8",
  folHlink: "7C3AED",
};

const colours = Object.entries(COLOURS).map(
  ([place, colour]) => `<a:${place}><a:srgbClr val="${colour}"/></a:${place}>`,
);
const face = '<a:latin typeface="Arial"/><a:ea typeface=""/><a:cs typeface=""/>';
/**
 * `phClr` is a placeholder for the colour of whatever shape uses the style.
 */
const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
/**
 * A width of 9525 is 0.75 points, at 12,700 units to a point.
 */
const line = `<a:ln w="9525">${fill}</a:ln>`;
const effect = "<a:effectStyle><a:effectLst/></a:effectStyle>";

/** The colours and fonts of a presentation. The format wants each of the last four lists three times as long as needed. */
export const THEME = [
  `${XML_HEAD}<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="${NAME}"><a:themeElements>`,
  `<a:clrScheme name="${NAME}">${colours.join("")}</a:clrScheme>`,
  `<a:fontScheme name="${NAME}"><a:majorFont>${face}</a:majorFont><a:minorFont>${face}</a:minorFont></a:fontScheme>`,
  `<a:fmtScheme name="${NAME}"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst><a:lnStyleLst>${line.repeat(3)}</a:lnStyleLst>`,
  `<a:effectStyleLst>${effect.repeat(3)}</a:effectStyleLst><a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme>`,
  "</a:themeElements></a:theme>",
].join("");
