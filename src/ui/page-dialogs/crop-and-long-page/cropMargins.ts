import { sizeWithDecimalPoint } from "@app/model/measuring/quantity-units/typedNumbers";
import type { SheetBoxes } from "@app/state/engine-access/operations/lifecycle";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { transformRect } from "@quorvel/core/geometry/rect";
import { fromPoints, orient, PAPER_SIZES, type PaperUnit, toPoints } from "@quorvel/editing/pages/frame/pageSizes";
import type { PageMargins } from "@quorvel/editing/pages/sequence/pageGeometry";

/** Margins as they are typed. */
export type TypedMargins = { readonly [side in keyof PageMargins]: string };

export const NO_MARGINS: TypedMargins = { top: "0", bottom: "0", left: "0", right: "0" };

/** A size that a page can be cropped to, with the margins that do it. */
export interface SheetSize {
  readonly label: string;
  /** In points, as the page is seen. */
  readonly margins: PageMargins;
}

/** A box and the crop box differ when a side is off by more than this. */
const LEAST_DIFFERENCE = 0.5;

/** The margins that leave a part of what is shown of a page, in points, as the page is seen. */
export function marginsOfPart({ fromPage, width, height }: ReaderSpace, part: Rect): PageMargins {
  const { x1, y1, x2, y2 } = transformRect(fromPage, part);
  return {
    left: Math.max(0, x1),
    right: Math.max(0, width - x2),
    bottom: Math.max(0, y1),
    top: Math.max(0, height - y2),
  };
}

export function sheetSizes(boxes: SheetBoxes, page: ReaderSpace): SheetSize[] {
  const { crop } = boxes;
  const own = [
    { label: "Trim box", box: boxes.trim },
    { label: "Art box", box: boxes.art },
    { label: "Bleed box", box: boxes.bleed },
  ].flatMap(({ label, box }) => {
    const differs =
      box && (["x1", "y1", "x2", "y2"] as const).some((at) => Math.abs(box[at] - crop[at]) > LEAST_DIFFERENCE);
    return differs ? [{ label, margins: marginsOfPart(page, box) }] : [];
  });
  const papers = PAPER_SIZES.flatMap((paper) => {
    const { width, height } = orient(paper, page.width > page.height ? "landscape" : "portrait");
    const [across, down] = [(page.width - width) / 2, (page.height - height) / 2];
    if (across <= 0.5 || down <= 0.5) return [];
    return [{ label: paper.label, margins: { left: across, right: across, top: down, bottom: down } }];
  });
  return [...own, ...papers];
}

export function typedMargins(margins: PageMargins, unit: PaperUnit): TypedMargins {
  const text = (points: number) => String(Math.round(fromPoints(points, unit) * 10) / 10 + 0);
  return { top: text(margins.top), bottom: text(margins.bottom), left: text(margins.left), right: text(margins.right) };
}

/** In points; null unless all are numbers from 0 on and one is more than that. */
export function readMargins(typed: TypedMargins, unit: PaperUnit): PageMargins | null {
  const read = (text: string) => toPoints(Number(sizeWithDecimalPoint(text)), unit);
  const margins = {
    top: read(typed.top),
    bottom: read(typed.bottom),
    left: read(typed.left),
    right: read(typed.right),
  };
  const values = Object.values(margins);
  const isUsable = values.every((value) => Number.isFinite(value) && value >= 0) && values.some((value) => value > 0);
  return isUsable ? margins : null;
}
