import { Store } from "@app/state/store";
import type { ArticlePart } from "./articleThreads";

export const MAX_TITLE_CHARS = 200;

export interface ArticleBuilderState {
  readonly open: boolean;
  readonly title: string;
  /** In the order of reading. */
  readonly parts: readonly ArticlePart[];
}

const CLOSED: ArticleBuilderState = { open: false, title: "", parts: [] };

/** The article that is being put together, while the person moves through the drawing. */
class ArticleBuilder extends Store<ArticleBuilderState> {
  readonly start = (): void => this.replace({ ...CLOSED, open: true });
  readonly cancel = (): void => this.replace(CLOSED);
  readonly setTitle = (title: string): void => this.set({ title });
  readonly addPart = (part: ArticlePart): void => this.set(({ parts }) => ({ parts: [...parts, part] }));
  readonly removeLastPart = (): void => this.set(({ parts }) => ({ parts: parts.slice(0, -1) }));
}

export const articleBuilder = new ArticleBuilder(CLOSED);
