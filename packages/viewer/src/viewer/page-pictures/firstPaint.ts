/** How long to wait for frames: a page in the background gets none. */
const MAX_WAIT_MS = 250;

/** Tells when the first sharp page picture of a drawing is before the user's eyes. */
export class FirstPaint {
  readonly done: Promise<void>;
  /** As `done`, but just before it is painted. */
  readonly placed: Promise<void>;
  /** Called when there is nothing to wait for, or no longer. */
  readonly end: () => void;
  hasPicture = false;
  #tellPlaced = () => {};

  constructor() {
    let end = () => {};
    this.done = new Promise((resolve) => {
      end = resolve;
    });
    this.placed = new Promise((resolve) => {
      this.#tellPlaced = resolve;
    });
    this.end = () => {
      this.#tellPlaced();
      end();
    };
  }

  /** A picture was put on the page: two frames later it has been painted. */
  shown(): void {
    if (this.hasPicture) return;
    this.hasPicture = true;
    this.#tellPlaced();
    if (typeof requestAnimationFrame === "undefined") {
      this.end();
      return;
    }
    requestAnimationFrame(() => requestAnimationFrame(this.end));
    setTimeout(this.end, MAX_WAIT_MS);
  }
}
