import { Store } from "./store";
import { useStore } from "./useStore";

export interface ReplaceQuestion {
  readonly fileName: string;
  readonly answer: (replaces: boolean) => void;
}

const question = new Store<{ readonly asked: ReplaceQuestion | null }>({ asked: null });
/** Several drawings can be saved at once. */
let last: Promise<unknown> = Promise.resolve();

/** Asks whether a save may take the place of a file that others have changed. */
export function askToReplace(fileName: string): Promise<boolean> {
  const answered = last.then(() => ask(fileName));
  last = answered;
  return answered;
}

function ask(fileName: string): Promise<boolean> {
  return new Promise((resolve) => {
    const answer = (replaces: boolean) => {
      question.set({ asked: null });
      resolve(replaces);
    };
    question.set({ asked: { fileName, answer } });
  });
}

export function useReplaceQuestion(): ReplaceQuestion | null {
  return useStore(question, ({ asked }) => asked);
}
