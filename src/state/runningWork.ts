import { Store } from "./store";

/** Work that would end half-way if the window closed, by the names that people know it by. */
export const runningWorkStore = new Store<{ readonly names: readonly string[] }>({ names: [] });

/** People are asked before they close the window over this work. */
export async function askBeforeClosing<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  runningWorkStore.set(({ names }) => ({ names: [...names, name] }));
  try {
    return await work();
  } finally {
    runningWorkStore.set(({ names }) => ({ names: names.toSpliced(names.indexOf(name), 1) }));
  }
}
