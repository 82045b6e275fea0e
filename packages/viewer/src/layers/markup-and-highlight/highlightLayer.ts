import type { Colour, Matrix, PageView, Quad } from "@quorvel/core/geometry/geometry";
import type { CanvasContext } from "../../painting/canvas";
import { paintDrawingList } from "../../painting/paintDrawingList";
import { quadsDrawingList } from "../../painting/quads";
import { type OverlaySettings, PageOverlays } from "../pageOverlays";

export interface HighlightStyle {
  readonly colour: Colour;
  readonly mode: "fill" | "outline";
  /** Of the outline, in page units. */
  readonly width?: number;
  /** `multiply` darkens the page like a highlighter. */
  readonly blend?: "normal" | "multiply";
}

interface Highlight {
  readonly quads: readonly Quad[];
  readonly style: HighlightStyle;
}

/**
 * Marks places on the pages in named sets: search hits, selected text, differences. What multiplies lies on a second
 * layer of its own beneath this one.
 */
export class HighlightLayer extends PageOverlays {
  readonly id: string;
  readonly zIndex: number;
  /** Null on that layer itself. */
  readonly multiplied: HighlightLayer | null;
  /** By page, and then by the name of the set. */
  readonly #pages = new Map<number, Map<string, Highlight>>();

  constructor(settings: OverlaySettings = {}, blend: "normal" | "multiply" = "normal") {
    super(settings);
    const isMultiply = blend === "multiply";
    this.id = isMultiply ? "highlights-multiply" : "highlights";
    this.zIndex = isMultiply ? 34 : 35;
    this.multiplied = isMultiply ? null : new HighlightLayer(settings, "multiply");
  }

  /** Replaces a set on one page; no quads remove it. */
  set(page: number, key: string, quads: readonly Quad[], style: HighlightStyle): void {
    const target = this.multiplied && style.blend === "multiply" ? this.multiplied : this;
    const other = target === this ? this.multiplied : this;
    if (other) other.#remove(page, key);
    if (quads.length === 0) target.#remove(page, key);
    else target.#put(page, key, { quads: [...quads], style });
  }

  get(page: number, key: string): readonly Quad[] {
    return this.#pages.get(page)?.get(key)?.quads ?? this.multiplied?.get(page, key) ?? [];
  }

  /** Removes one set from every page, or everything. */
  clear(key?: string): void {
    for (const [page, sets] of [...this.#pages]) {
      for (const name of key === undefined ? [...sets.keys()] : [key]) this.#remove(page, name);
    }
    this.multiplied?.clear(key);
  }

  override hasContent(page: number): boolean {
    return this.#pages.has(page);
  }

  override newCanvas(): HTMLCanvasElement {
    const canvas = super.newCanvas();
    if (!this.multiplied) canvas.style.mixBlendMode = "multiply";
    return canvas;
  }

  protected override paintPage(context: CanvasContext, page: number, _view: PageView, matrix: Matrix): void {
    for (const { quads, style } of this.#pages.get(page)?.values() ?? []) {
      paintDrawingList(context, quadsDrawingList(quads, style.colour, style.mode, style.width), matrix);
    }
  }

  #put(page: number, key: string, highlight: Highlight): void {
    const sets = this.#pages.get(page) ?? new Map<string, Highlight>();
    this.#pages.set(page, sets.set(key, highlight));
    this.invalidate(page);
  }

  #remove(page: number, key: string): void {
    const sets = this.#pages.get(page);
    if (!sets?.delete(key)) return;
    if (sets.size === 0) this.#pages.delete(page);
    this.invalidate(page);
  }
}
