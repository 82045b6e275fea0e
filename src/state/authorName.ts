import { UNNAMED_AUTHOR } from "@quorvel/annotations/model/markupRecord";
import { appStore } from "./app-store/appStore";
import { Store } from "./store";
import { useStore } from "./useStore";

/** What markups carry for people who gave no name. */
export const DEFAULT_AUTHOR = UNNAMED_AUTHOR;

interface NameRequest {
  readonly answer: (name: string) => void;
}

const question = new Store<{ readonly request: NameRequest | null }>({ request: null });
let pending: Promise<string> | null = null;

export function hasAuthorName(author = appStore.get().author): boolean {
  return author.trim() !== "" && author !== DEFAULT_AUTHOR;
}

/** The person's name, which they are asked for when they gave none yet; empty when they would rather not say. */
export function requireAuthorName(): Promise<string> {
  if (hasAuthorName()) return Promise.resolve(appStore.get().author);
  pending ??= new Promise((answer) => question.set({ request: { answer } }));
  return pending;
}

// It can be given elsewhere meanwhile, as in the settings.
appStore.subscribe(() => {
  if (question.get().request && hasAuthorName()) answerAuthorName(appStore.get().author);
});

/** For the view that asks. */
export function answerAuthorName(name: string): void {
  const { request } = question.get();
  pending = null;
  question.set({ request: null });
  request?.answer(name);
}

export function useIsNameRequested(): boolean {
  return useStore(question, ({ request }) => request !== null);
}
