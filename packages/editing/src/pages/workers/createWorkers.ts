/** Runs `PageEditsRequest`s. */
export function createPageEditsWorker(): Worker {
  return new Worker(new URL("./page-edits/pageEditsWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-page-edits",
  });
}

/** Answers `{ bytes }` with `{ actions }`, what the pages of that file do when they open and close. */
export function createPageActionsWorker(): Worker {
  return new Worker(new URL("./pageActionsWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-page-actions",
  });
}
