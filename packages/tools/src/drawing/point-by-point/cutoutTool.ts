/*
 * Cuts a drawn polygon out of a measured area or volume instead of storing the polygon. When the
 * path is finished, the candidate areas are tried in order, the chosen one first, and the ring is
 * written into the takeoff data of the first that takes it. A ring outside one area is tried on
 * the next, while another fault ends the search at that area. The outcome, good or bad, goes to
 * the optional callback.
 */
import { annotationOutline } from "@quorvel/annotations/geometry/bounds/outline";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, PolygonMarkup } from "@quorvel/annotations/model/markupRecord";
import { type CutoutFault, checkCutout, withoutOverhang } from "@quorvel/annotations/model/operations/cutouts";
import { cutoutRings, ringsToNumbers } from "@quorvel/annotations/model/operations/takeoff";
import type { Point } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectCorners, rectFromPoints } from "@quorvel/core/geometry/rect";
import { replaceMarkups } from "../../selection/markupSelection";
import type { DrawingToolOptions } from "../base/drawingTool";
import { withOwnStyle } from "../ownStyle";
import { PolygonTool } from "./polygonTool";
import { fixedTakeoffOn, takeoffMarkupsOn, withTakeoffData } from "./takeoffData";

/**
 * A failure names the area that stands in the way; the id is null just for "no-area".
 */
export type CutoutResult =
  | { readonly ok: true; readonly targetId: string; readonly problem: null }
  | { readonly ok: false; readonly targetId: string | null; readonly problem: CutoutFault | "no-area" | "fixed" };

export interface CutoutToolOptions extends DrawingToolOptions {
  readonly targetId?: string | null;
  readonly onResult?: (result: CutoutResult) => void;
}

/** Cuts the drawn polygon out of the measured area or volume round it. The polygon itself isn't kept. */
export class CutoutTool extends PolygonTool {
  /** The area round the cut-out is often selected, and its handles are just where a corner is cut off. */
  override editingEnabled = false;
  #targetId: string | null;
  readonly #onResult: CutoutToolOptions["onResult"];

  constructor({ targetId = null, onResult, ...options }: CutoutToolOptions = {}) {
    const style = withOwnStyle({ border: { style: "dashed", dashes: [4] } }, options.style);
    super({ ...options, name: options.name ?? "cutout", style });
    this.#targetId = targetId;
    this.#onResult = onResult;
  }

  /** The area to take where several hold the polygon; null takes the topmost. */
  setTarget(id: string | null): void {
    this.#targetId = id;
  }

  protected override complete(markup: Annotation): void {
    // PathTool would commit the markup at this step; here the draft is dropped and the area is
    // changed instead.
    this.setDraft(null);
    if (markup.type !== "polygon") return;
    const result = this.#cut(markup);
    this.#onResult?.(result);
  }

  #cut({ page, points }: PolygonMarkup): CutoutResult {
    const { store, history } = this.requireContext();
    const areas = this.#areasOn(page);
    for (const area of areas) {
      const cutouts = cutoutRings(area);
      const outline = outlineOf(area);
      // The overhang depends on the outline, so it is cut off anew for each area: a ring from x =
      // 7 to 30 becomes 10 to 30 in an area that begins at 10.
      const ring = withoutOverhang(points, outline);
      const problem = checkCutout(ring, outline, cutouts);
      if (problem === "outside") continue;
      if (problem) return { ok: false, targetId: area.id, problem };
      const cut = withTakeoffData(area, { [TAKEOFF_KEYS.cutouts]: ringsToNumbers([...cutouts, ring]) });
      replaceMarkups(store, { source: "cutout" }, [cut]);
      history?.flush();
      return { ok: true, targetId: area.id, problem: null };
    }
    // Reached when no listed area took the ring. Earlier cut-outs are left out here, as it only
    // matters whether the ring belongs to the area.
    const fixed = fixedTakeoffOn(store, page, "area", "volume").find(
      (area) => area.type === "polygon" && checkCutout(points, outlineOf(area), []) !== "outside",
    );
    if (fixed) return { ok: false, targetId: fixed.id, problem: "fixed" };
    // A ring from 200 to 240 over an area that ends at 210 shares a corner with it, so that area
    // is named rather than none.
    const crossed = areas.find((area) => overlaps(points, outlineOf(area)));
    if (crossed) return { ok: false, targetId: crossed.id, problem: "outside" };
    return { ok: false, targetId: null, problem: "no-area" };
  }

  /** The target first, then the others from the top. */
  #areasOn(page: number): PolygonMarkup[] {
    const areas = takeoffMarkupsOn(this.requireContext().store, page, "area", "volume").filter(
      (markup) => markup.type === "polygon",
    );
    const isTarget = ({ id }: PolygonMarkup) => id === this.#targetId;
    // Reversed because the last entry is the topmost; the target is left out of the second part so
    // that it isn't tried twice.
    return [...areas.filter(isTarget), ...areas.filter((area) => !isTarget(area)).reverse()];
  }
}

/** As it is drawn, arcs included. */
function outlineOf(area: PolygonMarkup): readonly Point[] {
  return bulgesOf(area) ? annotationOutline(area)[0] : area.points;
}

/** True when the ring and the outline have ground in common. */
function overlaps(ring: readonly Point[], outline: readonly Point[]): boolean {
  // The frame lies 1 outside the ring, so the ring fits in it. With the outline passed as an
  // earlier cut-out, "overlaps" then means common ground.
  const frame = rectCorners(inflateRect(rectFromPoints(ring), 1));
  return checkCutout(ring, frame, [outline]) === "overlaps";
}
