import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { checkCutout, ringsToNumbers, TAKEOFF_KEYS } from "@quorvel/annotations/model/operations";
import { type Point, polygonArea, type Rect, rectArea, rectCentre } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { worldPerPoint } from "@quorvel/measure/scales";
import { convertLength } from "@quorvel/measure/units";
import type { ToolContext, ToolEmitter } from "@quorvel/tools/drawing/base";
import { type AreaToolOptions, LabelledAreaTool } from "@quorvel/tools/drawing/measured-path";
import { withTakeoffData } from "@quorvel/tools/drawing/point-by-point";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/types";
import { findClosedOutline } from "./closedOutline";
import {
  type FillProblem,
  type FoundRing,
  type Ring,
  ringHolds,
  ringOfMarkup,
  runsThrough,
  type Segment,
  segmentsOfRing,
  smallestRingAround,
} from "./rings";
import { findRoom } from "./roomOutline";

export interface DynamicFillOptions extends AreaToolOptions {
  /** The markups that are drawn on a page: closed ones can be filled, too. */
  readonly markups: (page: PageIndex) => readonly Annotation[];
  /** The lines of the drawing itself; null for a page that can't be read. */
  readonly pageLines?: (page: PageIndex) => Promise<readonly Segment[] | null>;
  /** The boxes of the page's lines of text. */
  readonly pageTexts?: (page: PageIndex) => Promise<readonly Rect[]>;
  /** The widest gap that is closed, in page units. */
  readonly gap?: () => number;
  readonly onMiss?: (problem: FillProblem) => void;
  /** Told how many islands were cut out of a filled area, where there were any. */
  readonly onIslands?: (count: number) => void;
  /** False once the drawing was left: what is found by then is dropped. */
  readonly isOpen?: () => boolean;
}

/** More of an island than this is covered by its text: it is the frame or the ground of a label, and no column. */
const TEXT_SHARE = 1 / 2;

function isRoundText(island: Ring, texts: readonly Rect[]): boolean {
  const inside = texts.filter((text) => {
    const { x, y } = rectCentre(text);
    return ringHolds(island, x, y);
  });
  return inside.reduce((sum, text) => sum + rectArea(text), 0) > TEXT_SHARE * polygonArea(island);
}

type Filling = FoundRing & { readonly islands?: readonly Ring[] };

/** Measures the area round a click, up to the nearest closed outline of lines or markups. */
export class DynamicFillTool extends LabelledAreaTool {
  readonly #options: DynamicFillOptions;
  #isReading = false;

  constructor(options: DynamicFillOptions) {
    super({ ...options, createOverAnnotations: true });
    this.#options = options;
  }

  /** Large areas lie under most presses: only the topmost markup is taken hold of. */
  protected override beginEditing(pointer: ViewerPointer): boolean {
    const top = this.topHit(pointer);
    return !!top && this.requireContext().selection.has(top.id) && super.beginEditing(pointer);
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf || this.#isReading || !this.beforeStart(pointer, page)) return;
    this.consumeTap();
    const rings = this.#options.markups(page).flatMap((markup) => {
      const ring = ringOfMarkup(markup);
      return ring ? [ring] : [];
    });
    const shape = smallestRingAround(rings, pdf.x, pdf.y);
    const lines = this.#options.pageLines?.(page);
    if (lines) void this.#fillLater(page, pdf, { rings, shape, lines });
    else this.#fill(page, shape);
  }

  async #fillLater(
    page: PageIndex,
    point: Point,
    { rings, shape, lines }: { rings: readonly Ring[]; shape: FoundRing; lines: Promise<readonly Segment[] | null> },
  ): Promise<void> {
    const context: ToolContext = this.requireContext();
    const events: ToolEmitter | null = this.events;
    this.#isReading = true;
    let found: Filling = shape;
    try {
      found = this.#better(shape, (await lines) ?? [], rings, point);
      const texts = found.ok && found.islands?.length ? await this.#options.pageTexts?.(page) : null;
      if (texts && found.ok) {
        found = { ...found, islands: found.islands?.filter((island) => !isRoundText(island, texts)) };
      }
    } catch (error) {
      console.warn("The lines of the page can't be filled:", error);
    } finally {
      this.#isReading = false;
    }
    // The person may have another tool in hand by now.
    if (this.#options.isOpen?.() !== false) this.finishIn(context, events, () => this.#fill(page, found));
  }

  #better(shape: FoundRing, lines: readonly Segment[], rings: readonly Ring[], point: Point): Filling {
    const gap = this.#options.gap?.() ?? 2;
    const unitsPerMetre = this.#unitsPerMetre();
    const roomAmong = (segments: readonly Segment[]) =>
      unitsPerMetre === null ? null : findRoom(segments, point, { gap, unitsPerMetre });
    const room = roomAmong(lines);
    // With the areas of the rooms beside it, it would grow into the doors between them.
    const isAlone = room !== null && !rings.some((ring) => runsThrough(ring, room.ring));
    const segments = isAlone ? lines : [...lines, ...rings.flatMap(segmentsOfRing)];
    const outline = isAlone ? room : (roomAmong(segments) ?? findClosedOutline(segments, point.x, point.y, { gap }));
    if (!outline.ok) return shape.ok || outline.problem !== "too-complex" ? shape : outline;
    return shape.ok && polygonArea(shape.ring) < polygonArea(outline.ring) ? shape : outline;
  }

  #unitsPerMetre(): number | null {
    if (!this.measureSettings) return null;
    const { scale, userUnit } = this.measureSettings;
    return 1 / convertLength(worldPerPoint(scale, userUnit), scale.world.unit, "m");
  }

  #fill(page: PageIndex, found: Filling): void {
    if (!found.ok) {
      this.#options.onMiss?.(found.problem);
      return;
    }
    const area = this.buildPath(page, found.ring);
    if (!area) return;
    const islands: Ring[] = [];
    if (area.type === "polygon") {
      for (const island of found.islands ?? []) {
        if (checkCutout(island, area.points, islands) === null) islands.push(island);
      }
    }
    if (islands.length === 0) {
      this.commit(area);
      return;
    }
    const filled = this.commit(withTakeoffData(area, { [TAKEOFF_KEYS.cutouts]: ringsToNumbers(islands) }));
    if (filled) this.#options.onIslands?.(islands.length);
  }
}
