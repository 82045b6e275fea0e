import { Store } from "./store";
import { useStore } from "./useStore";

/** A tool wants to throw away a shape that already has points. */
export interface DiscardRequest {
  readonly points: number;
  readonly discard: () => void;
}

const question = new Store<{ readonly request: DiscardRequest | null }>({ request: null });

/** Asks the person, unless they are being asked already. */
export function requestDiscardConfirm(points: number, discard: () => void): void {
  if (question.get().request) return;
  question.set({ request: { points: Math.max(0, Math.trunc(points)), discard } });
}

export function answerDiscardConfirm(discards: boolean): void {
  const { request } = question.get();
  question.set({ request: null });
  if (discards) request?.discard();
}

export function useDiscardRequest(): DiscardRequest | null {
  return useStore(question, ({ request }) => request);
}
