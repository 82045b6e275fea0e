import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { Drawing } from "./drawing";

/** Handed to a piece of work for as long as it runs. What it calls with its turn runs inside it, at once. */
export class Turn {
  isOver = false;
}

type Work<Result> = (turn: Turn) => Promise<Result> | Result;

/**
 * A queue: one piece of work after another, and never two at once. Inside a turn, wait only for what never asks for a
 * turn itself, or it waits for ever.
 */
export class Turns {
  readonly #queue = new WorkQueue();

  /** Runs the work when its turn comes, or at once `within` the turn of its caller. Refuses a turn that is over. */
  readonly inTurn = async <Result>(work: Work<Result>, within?: Turn): Promise<Result> => {
    if (within) {
      if (within.isOver) throw new Error("That turn is over.");
      return work(within);
    }
    return this.#queue.run(() => runInNewTurn(work));
  };
}

async function runInNewTurn<Result>(work: Work<Result>): Promise<Result> {
  const turn = new Turn();
  try {
    return await work(turn);
  } finally {
    turn.isOver = true;
  }
}

/** The queue of everything that changes which drawing is in front, or a drawing's pages. */
export const { inTurn } = new Turns();

/** A turn for work on one drawing, once no long change of its pages is under way. */
export async function inTurnOf<Result>(
  drawing: Pick<Drawing, "changing">,
  work: Work<Result>,
  within?: Turn,
): Promise<Result> {
  if (within) return inTurn(work, within);
  while (true) {
    await drawing.changing?.ended;
    // Another one may have begun before the turn came.
    const done = await inTurn(async (turn) => (drawing.changing ? null : { result: await work(turn) }));
    if (done) return done.result;
  }
}
