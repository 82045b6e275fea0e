import { Store } from "./store";
import { useStore } from "./useStore";

export interface DialogQuestion {
  readonly title: string;
  readonly text: string;
  /** What the acting button does, in its own word: "Replace". */
  readonly action: string;
  /** What the other button does, where that is more than nothing. */
  readonly refusal?: string;
  /** It can't be taken back: Enter out of habit does nothing. */
  readonly danger?: boolean;
}

export interface AskedQuestion extends DialogQuestion {
  /** Of its own: the next question may have the same words, and must not find the focus where this one left it. */
  readonly id: number;
  readonly answer: (agrees: boolean) => void;
}

const question = new Store<{ readonly asked: AskedQuestion | null }>({ asked: null });
/** Several drawings can be saved at once. */
let last: Promise<unknown> = Promise.resolve();
let count = 0;

/** Asks over the whole window. What goes on meanwhile goes on: another program may have a drawing opened in front. */
export function askInDialog(asked: DialogQuestion): Promise<boolean> {
  const answered = last.then(() => ask(asked));
  last = answered;
  return answered;
}

function ask(asked: DialogQuestion): Promise<boolean> {
  return new Promise((resolve) => {
    const answer = (agrees: boolean) => {
      question.set({ asked: null });
      resolve(agrees);
    };
    question.set({ asked: { ...asked, id: ++count, answer } });
  });
}

export function useDialogQuestion(): AskedQuestion | null {
  return useStore(question, ({ asked }) => asked);
}
