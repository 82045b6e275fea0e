import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { AnnotationStore } from "@quorvel/annotations/model/store";

/** Keeps the markups on hidden layers off the pages, so that no tool can reach them; they are still saved. */
export class LayeredStore extends AnnotationStore {
  #hidden: ReadonlySet<string> = new Set();
  #shown = new WeakMap<readonly Annotation[], readonly Annotation[]>();

  hide(ids: ReadonlySet<string>): void {
    this.#hidden = ids;
    this.#shown = new WeakMap();
  }

  override onPage(page: number): readonly Annotation[] {
    const all = super.onPage(page);
    if (this.#hidden.size === 0) return all;
    const shown = this.#shown.get(all) ?? all.filter(({ id }) => !this.#hidden.has(id));
    this.#shown.set(all, shown);
    return shown;
  }
}
