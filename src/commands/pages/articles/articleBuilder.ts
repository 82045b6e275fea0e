import { frontDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";

export const MAX_TITLE_CHARS = 200;

/** A box on a page, which may move to another place until the article is written. */
interface ChosenPart {
  readonly pageId: string;
  readonly rect: Rect;
}

export interface ArticleBuilderState {
  /** The drawing that the article is for; null while none is being put together. */
  readonly drawingId: string | null;
  readonly title: string;
  /** In the order of reading. */
  readonly parts: readonly ChosenPart[];
}

const CLOSED: ArticleBuilderState = { drawingId: null, title: "", parts: [] };

/** The article that is being put together, while the person moves through the drawing. */
class ArticleBuilder extends Store<ArticleBuilderState> {
  readonly start = (): void => this.replace({ ...CLOSED, drawingId: frontDrawing()?.id ?? null });
  readonly cancel = (): void => this.replace(CLOSED);
  readonly setTitle = (title: string): void => this.set({ title });
  readonly removeLastPart = (): void => this.set(({ parts }) => ({ parts: parts.slice(0, -1) }));

  readonly addPart = (page: PageNumber, rect: Rect): void => {
    const pageId = frontDrawing()?.pageIds[page - 1];
    if (pageId !== undefined) this.set(({ parts }) => ({ parts: [...parts, { pageId, rect }] }));
  };
}

export const articleBuilder = new ArticleBuilder(CLOSED);
