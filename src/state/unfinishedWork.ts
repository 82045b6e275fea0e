import { Store } from "./store";

/** What would be lost if the window closed, beside unsaved drawings: a sentence for each. People are asked first. */
export const unfinishedWorkStore = new Store<{ readonly sentences: readonly string[] }>({ sentences: [] });

/** Gives the function that tells that it is finished, or given up. It is called once. */
export function noteUnfinished(sentence: string): () => void {
  unfinishedWorkStore.set(({ sentences }) => ({ sentences: [...sentences, sentence] }));
  return () => {
    unfinishedWorkStore.set(({ sentences }) => ({ sentences: sentences.toSpliced(sentences.indexOf(sentence), 1) }));
  };
}

/** Does work that takes long, and that nobody should end by accident. */
export async function untilFinished<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  const finish = noteUnfinished(`${name} is not finished.`);
  try {
    return await work();
  } finally {
    finish();
  }
}
