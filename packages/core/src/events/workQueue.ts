/** Does one thing after the other, never two at once. */
export class WorkQueue {
  #last: Promise<unknown> = Promise.resolve();

  /** Begins when all that was asked for earlier has ended. Whoever asks is told of a failure; what comes next is done all the same. */
  readonly run = <Result>(work: () => Promise<Result> | Result): Promise<Result> => {
    const done = this.#last.then(work);
    this.#last = done.catch(() => {});
    return done;
  };
}
