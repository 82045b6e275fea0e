/** For the drawing list, or for the texts, of one page. */
const MAX_OPERATIONS = 4_000_000;

/** The renderer looks at the clock after so many. */
const OPERATIONS_A_LOOK = 100;

/** What a form that is drawn counts for; one within others as many times as their number squared, up to ten of them. */
const FORM_OPERATIONS = 20;
const MAX_DEPTH = 10;
const FORM_NUMBER = /^\d+R\d*$/;

/** What the renderer says of a page that it gave up. */
export const TOO_MANY_OPERATIONS = "Too many operations on a page";

/** What the renderer does for one page. It asks whether to go on when it begins a form, and whenever it has waited. */
interface ParsingTask {
  ensureNotTerminated(): void;
}

export function isParsingTask(value: unknown): value is ParsingTask {
  return typeof value === "object" && value !== null && "ensureNotTerminated" in value;
}

/**
 * Has the renderer give up a page with too many operations. Forms that draw one another ten times each ask for billions,
 * and nobody else hears of those in a group before all of them are there.
 */
export class OperationLimit {
  readonly #counts = new WeakMap<ParsingTask, number>();
  readonly #tellGivenUp: () => void;
  #task: ParsingTask | null = null;
  /** Of the looks at the clock, one follows each question, and one each new form. */
  #hasAsked = false;
  #formDepth = 0;

  constructor(tellGivenUp: () => void) {
    this.#tellGivenUp = tellGivenUp;
    const now = Date.now;
    Date.now = () => {
      this.#countLook();
      return now();
    };
  }

  /** Whether the renderer was asked for any page. */
  get hasBegun(): boolean {
    return this.#task !== null;
  }

  /** The renderer keeps the numbers of the forms that it is in, and adds that of each one that it begins. */
  noteForm(number: string, around: number): void {
    if (around <= MAX_DEPTH && FORM_NUMBER.test(number)) this.#formDepth = Math.max(1, around);
  }

  watch(task: ParsingTask): void {
    const ensure = task.ensureNotTerminated;
    task.ensureNotTerminated = () => {
      ensure.call(task);
      this.#task = task;
      this.#hasAsked = true;
      const count = this.#counts.get(task) ?? 0;
      if (count <= MAX_OPERATIONS) return;
      if (Number.isFinite(count)) this.#tellGivenUp();
      this.#counts.set(task, Number.POSITIVE_INFINITY);
      throw new RangeError(TOO_MANY_OPERATIONS);
    };
  }

  #countLook(): void {
    if (!this.#task) return;
    const forms = FORM_OPERATIONS * this.#formDepth ** 2;
    const done = this.#hasAsked ? 1 : forms || OPERATIONS_A_LOOK;
    this.#counts.set(this.#task, (this.#counts.get(this.#task) ?? 0) + done);
    this.#hasAsked = false;
    this.#formDepth = 0;
  }
}
