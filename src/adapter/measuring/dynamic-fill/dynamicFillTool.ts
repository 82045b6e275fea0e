import { isNoScale } from "@app/model/measuring/rules/noScale";
import { MARKUP_DATA_KEYS, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { checkCutout } from "@quorvel/annotations/model/operations/cutouts";
import { ringsToNumbers, takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type MeasureSettings, withUserUnit, worldPerPoint } from "@quorvel/measure/scales/scale";
import { convertLength } from "@quorvel/measure/units/units";
import type { ToolContext, ToolEmitter } from "@quorvel/tools/drawing/base/tool";
import type { AreaToolOptions } from "@quorvel/tools/drawing/measured-path/areaTools";
import { LabelledAreaTool } from "@quorvel/tools/drawing/measured-path/labelledTools";
import { withTakeoffData } from "@quorvel/tools/drawing/point-by-point/takeoffData";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { fillInWorker } from "./fillInWorker";
import type { Filling } from "./filling";
import {
  type FillProblem,
  isSameOutline,
  type Ring,
  ringHolds,
  ringOfMarkup,
  smallestRingAround,
  type WallSegment,
} from "./rings";
import type { SheetText } from "./writtenAreas";

export interface DynamicFillOptions extends AreaToolOptions {
  /** The markups that are drawn on a page: closed ones can be filled, too. */
  readonly markups: (page: PageIndex) => readonly Annotation[];
  /** The lines of the drawing itself; null for a page that can't be read. */
  readonly pageLines?: (page: PageIndex) => Promise<readonly WallSegment[] | null>;
  /** The page's lines of text. */
  readonly pageTexts?: (page: PageIndex) => Promise<readonly SheetText[]>;
  /** The settings that hold where an area lies: details have other scales than the plan beside them. */
  readonly settingsAt?: (area: Annotation) => MeasureSettings | null;
  /** The widest gap that is closed, in points of paper. */
  readonly gap?: () => number;
  readonly onMiss?: (problem: FillProblem) => void;
  /** Told how many islands were cut out of a filled area, where there were any. */
  readonly onIslands?: (count: number) => void;
  /** Told when the outline that was filled needs a look. */
  readonly onDoubt?: () => void;
  /** Told when a busy sheet takes its time; what it gives is called once the search is over. */
  readonly onWait?: () => () => void;
  /** False once the drawing was left: what is found by then is dropped. */
  readonly isOpen?: () => boolean;
}

function holds(found: Filling, { x, y }: Point): boolean {
  return found.ok && ringHolds(found.ring, x, y) && !found.islands?.some((island) => ringHolds(island, x, y));
}

/** In milliseconds: whoever waits longer wonders whether the press was heard. */
const PATIENCE = 800;

interface Press {
  readonly page: PageIndex;
  readonly point: Point;
  readonly lines: Promise<readonly WallSegment[] | null>;
  readonly texts: Promise<readonly SheetText[]>;
  readonly unitsPerMetre: number | null;
  readonly context: ToolContext;
  readonly events: ToolEmitter | null;
}

/** Measures the area round a click, up to the nearest closed outline of lines or markups. */
export class DynamicFillTool extends LabelledAreaTool {
  readonly #options: DynamicFillOptions;
  /** Presses wait for each other: an area may end at the one before. */
  #turn: Promise<void> = Promise.resolve();
  #waiting = 0;
  /** The area of the press before. */
  #latest: { readonly page: PageIndex; readonly found: Filling } | null = null;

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
    if (page === null || !pdf || !this.beforeStart(pointer, page)) return;
    this.consumeTap();
    const lines = this.#options.pageLines?.(page);
    if (!lines) {
      this.#fill(page, pdf, smallestRingAround(this.#ringsOn(page), pdf.x, pdf.y));
      return;
    }
    const texts = this.#textsOf(page);
    const unitsPerMetre = this.#unitsPerMetreAt(page, pdf);
    const press = {
      page,
      point: pdf,
      lines,
      texts,
      unitsPerMetre,
      context: this.requireContext(),
      events: this.events,
    };
    lines.catch(() => {}); // told in its turn
    const isWaiting = this.#waiting++ > 0;
    const fill = async () => {
      // The second press of a double click means the same area.
      const isFilled = isWaiting && this.#latest?.page === page && holds(this.#latest.found, pdf);
      if (!isFilled && this.#options.isOpen?.() !== false) await this.#fillLater(press);
    };
    this.#turn = this.#turn
      .then(fill)
      .catch((error) => console.error("The area could not be filled:", error))
      .finally(() => this.#waiting--);
  }

  #ringsOn(page: PageIndex): readonly Ring[] {
    return this.#options.markups(page).flatMap((markup) => {
      const ring = ringOfMarkup(markup);
      return ring ? [ring] : [];
    });
  }

  /** A room is found without them, too. */
  async #textsOf(page: PageIndex): Promise<readonly SheetText[]> {
    try {
      return (await this.#options.pageTexts?.(page)) ?? [];
    } catch (error) {
      console.warn("The texts of the page can't be read:", error);
      return [];
    }
  }

  async #fillLater({ page, point, lines, texts, unitsPerMetre, context, events }: Press): Promise<void> {
    const rings = this.#ringsOn(page);
    const shape = smallestRingAround(rings, point.x, point.y);
    let found: Filling = shape;
    let endWait: (() => void) | undefined;
    const waiting = setTimeout(() => {
      if (this.#options.isOpen?.() !== false) endWait = this.#options.onWait?.();
    }, PATIENCE);
    try {
      const { userUnit = 1 } = context.page(page) ?? {};
      const gap = (this.#options.gap?.() ?? 2) / userUnit;
      const drawn = { lines: (await lines) ?? [], texts: await texts };
      found = await fillInWorker({ point, ...drawn, rings, shape, gap, unitsPerMetre, userUnit });
    } catch (error) {
      console.warn("The lines of the page can't be filled:", error);
    } finally {
      clearTimeout(waiting);
      endWait?.();
    }
    this.#latest = { page, found };
    // The person may have another tool in hand by now.
    if (this.#options.isOpen?.() !== false) this.finishIn(context, events, () => this.#fill(page, point, found));
  }

  #unitsPerMetreAt(page: PageIndex, { x, y }: Point): number | null {
    const spot = this.buildPath(page, [
      { x, y },
      { x: x + 1, y },
      { x, y: y + 1 },
    ]);
    const settings = (spot && this.#options.settingsAt?.(spot)) ?? this.measureSettings;
    // Without a scale, everything would be far too small for a room.
    if (!settings || isNoScale(settings.scale)) return null;
    const { scale, userUnit } = withUserUnit(settings, this.requireContext().page(page)?.userUnit);
    return 1 / convertLength(worldPerPoint(scale, userUnit), scale.world.unit, "m");
  }

  /** The area of the same kind that is there already: a second one would count twice. */
  #sameAreaAt(point: Point, area: Annotation): Annotation | undefined {
    const ring = ringOfMarkup(area);
    const added = this.beforeAdd(area);
    if (!ring || !added) return undefined;
    const kindOf = (markup: Annotation) =>
      [markup.subject, markup.measure?.kind, takeoffKindOf(markup), markup.data[MARKUP_DATA_KEYS.layer]].join("\n");
    return this.#options.markups(area.page).find((markup) => {
      const other = kindOf(markup) === kindOf(added) && ringOfMarkup(markup);
      return other && ringHolds(other, point.x, point.y) && isSameOutline(other, ring);
    });
  }

  #fill(page: PageIndex, point: Point, found: Filling): void {
    if (!found.ok) {
      this.#options.onMiss?.(found.problem);
      return;
    }
    const area = this.buildPath(page, found.ring);
    if (!area) return;
    const known = this.#sameAreaAt(point, area);
    if (known) {
      this.requireContext().selection.set([known.id]);
      this.redraw(page);
      return;
    }
    const islands: Ring[] = [];
    if (area.type === "polygon") {
      for (const island of found.islands ?? []) {
        if (checkCutout(island, area.points, islands) === null) islands.push(island);
      }
    }
    const cut = { [TAKEOFF_KEYS.cutouts]: ringsToNumbers(islands) };
    const filled = this.commit(islands.length > 0 ? withTakeoffData(area, cut) : area);
    if (!filled) return;
    if (islands.length > 0) this.#options.onIslands?.(islands.length);
    if (found.isDoubtful) this.#options.onDoubt?.();
  }
}
