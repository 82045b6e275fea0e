import { Store } from "./store";

/** A drawing that somebody else sends, told of where it will be shown. */
export interface ComingDrawing {
  readonly title: string;
  /** Where it comes from. */
  readonly source?: string;
  readonly giveUp: () => void;
}

export const comingDrawing = new Store<{ readonly coming: ComingDrawing | null }>({ coming: null });

/** The answer ends it, unless another one is told of by then. */
export function tellOfComing(coming: ComingDrawing): () => void {
  comingDrawing.set({ coming });
  return () => {
    if (comingDrawing.get().coming === coming) comingDrawing.set({ coming: null });
  };
}
