/** A picture that is to be drawn into an element of a list. */
export interface PictureTask {
  readonly element: Element;
  readonly draw: () => Promise<void>;
}

/** More would only delay the pictures that one looks at. */
const AT_ONCE = 2;

/**
 * Draws pictures in the order in which one looks at them: those in view from the top on, then those nearest to it. What
 * was scrolled away before its turn came isn't drawn.
 */
export class LookOrderQueue {
  readonly #waiting = new Set<PictureTask>();
  #running = 0;
  #isPicking = false;

  /** Gives the function that takes the task back. One that has begun goes on. */
  add(task: PictureTask): () => void {
    this.#waiting.add(task);
    this.#pickSoon();
    return () => void this.#waiting.delete(task);
  }

  /** Tasks that come together are compared before the first one begins. */
  #pickSoon(): void {
    if (this.#isPicking) return;
    this.#isPicking = true;
    queueMicrotask(() => {
      this.#isPicking = false;
      while (this.#running < AT_ONCE && this.#waiting.size > 0) void this.#run(firstToLookAt([...this.#waiting]));
    });
  }

  async #run(task: PictureTask): Promise<void> {
    this.#waiting.delete(task);
    this.#running++;
    try {
      await task.draw();
    } finally {
      this.#running--;
      this.#pickSoon();
    }
  }
}

function firstToLookAt(tasks: readonly PictureTask[]): PictureTask {
  const places = tasks.map((task) => {
    const { top, bottom, left } = task.element.getBoundingClientRect();
    const view = task.element.closest(".body")?.getBoundingClientRect() ?? { top: 0, bottom: window.innerHeight };
    return { task, top, left, distance: Math.max(0, view.top - bottom, top - view.bottom) };
  });
  places.sort((a, b) => a.distance - b.distance || a.top - b.top || a.left - b.left);
  return places[0]!.task;
}
