import { ViewportSet } from "@quorvel/annotations/measuring/quantities";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { type ViewportEntry, viewportVpEntries } from "@quorvel/annotations/model/moves-and-reactions";
import { unitSystemOf } from "@quorvel/annotations/model/operations";
import { pageScaleFromMeasure, readPageScales } from "@quorvel/annotations/pdf/pageMeasures";
import type { PageGeometry, Point, Rect } from "@quorvel/core/geometry";
import { makeElement, textOf, type XmlElement } from "@quorvel/core/xml/guardedXml";
import { type MeasureSettings, makeScale, type Scale } from "@quorvel/measure/scales";
import { convertLength, defaultPrecision } from "@quorvel/measure/units";

const PAGE_SCALES = "quorvel-page-scales";
const VIEWPORTS = "quorvel-viewports";

/** The scales of a drawing's pages and of parts of them. Pages count from 0. */
export class DrawingScales {
  readonly viewports = new ViewportSet();
  /** Until the file's scales are read, a page may only seem to have none. */
  isRead = false;
  readonly #pages = new Map<number, Scale>();
  /** Pages with another scale than their file says. */
  readonly #changed = new Set<number>();
  /** What the drawing holds beside scales and markups. */
  #rest: readonly XmlElement[] = [];

  constructor(private readonly onChange: () => void) {}

  /** Takes what a drawing holds beside its markups. */
  read(elements: readonly XmlElement[], pageCount: number): void {
    this.isRead = true;
    const listIn = (name: string) => parsed(elements.find((element) => element.name === name));
    this.viewports.load(listIn(VIEWPORTS), pageCount);
    for (const { page, scale } of readPageScales(listIn(PAGE_SCALES), pageCount)) {
      const { pageValue, pageUnit, worldValue, worldUnit } = scale;
      this.#pages.set(page - 1, makeScale(pageValue, pageUnit, worldValue, worldUnit));
    }
    this.#rest = elements.filter(({ name }) => name !== PAGE_SCALES && name !== VIEWPORTS);
  }

  setPage(page: number, scale: Scale): void {
    this.#pages.set(page, scale);
    this.#change(page);
  }

  /** Gives a part of a page a scale of its own. */
  setPart(page: number, box: Rect, scale: Scale): void {
    const name = `Viewport ${this.viewports.onPage(page).length + 1}`;
    this.viewports.put({ id: newId(), page, name, box, scale });
    this.#change(page);
  }

  #change(page: number): void {
    this.#changed.add(page);
    this.onChange();
  }

  /** How to measure from a point of a page on; null where there is no scale. Results are told in metres or feet. */
  settingsAt(page: number, point: Point): MeasureSettings | null {
    const { scale } = this.viewports.scaleFor(page, [point], this.#pages.get(page));
    if (!scale) return null;
    const unit = unitSystemOf(scale.world.unit);
    const value = convertLength(scale.world.value, scale.world.unit, unit);
    return { scale: { ...scale, world: { value, unit } }, precision: defaultPrecision };
  }

  /** What the file keeps. */
  elements(): XmlElement[] {
    const scales = Array.from(this.#pages, ([page, scale]) => ({ page: page + 1, ...pageScaleFromMeasure(scale) }));
    const lists: readonly [string, readonly object[]][] = [
      [PAGE_SCALES, scales],
      [VIEWPORTS, this.viewports.toJSON()],
    ];
    const own = lists.filter(([, list]) => list.length > 0);
    return [...this.#rest, ...own.map(([name, list]) => makeElement(name, [], [JSON.stringify(list)]))];
  }

  /** The changed scales as other programs read them, by page. */
  changedViewports(geometryOf: (page: number) => PageGeometry): Map<number, ViewportEntry[]> {
    const entriesOf = (page: number) => {
      const { cropBox: box, userUnit } = geometryOf(page);
      const scale = this.#pages.get(page);
      const whole = scale ? [{ id: "", page, name: "", box, scale }] : [];
      return viewportVpEntries([...whole, ...this.viewports.onPage(page)], defaultPrecision, userUnit);
    };
    return new Map(Array.from(this.#changed, (page) => [page, entriesOf(page)]));
  }
}

function parsed(element: XmlElement | undefined): unknown {
  try {
    return element && JSON.parse(textOf(element));
  } catch {
    return null; // scales that can't be read are none
  }
}
