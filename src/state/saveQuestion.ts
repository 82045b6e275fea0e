import { Store } from "./store";
import { useStore } from "./useStore";

/** What is to become of the changes of a drawing that is about to be closed. */
export type SaveAnswer = "save" | "discard" | "cancel";

export interface SaveQuestion {
  readonly drawingName: string;
  readonly answer: (answer: SaveAnswer) => void;
}

const question = new Store<{ readonly asked: SaveQuestion | null }>({ asked: null });

/** Asks the person. Whoever closes drawings does so in a turn, so that there is one question at a time. */
export function askToSave(drawingName: string): Promise<SaveAnswer> {
  return new Promise((resolve) => {
    const answer = (given: SaveAnswer) => {
      question.set({ asked: null });
      resolve(given);
    };
    question.set({ asked: { drawingName, answer } });
  });
}

export function useSaveQuestion(): SaveQuestion | null {
  return useStore(question, ({ asked }) => asked);
}
