/** Lets one render of a document through: its first that isn't a backdrop, and the next one when that was cancelled. */
export class FirstClaim {
  #isOpen = true;

  /** A claim that doesn't want it uses it up all the same. */
  claim(wants: boolean, isBackdrop = false): boolean {
    if (isBackdrop) return false;
    const isFirst = this.#isOpen;
    this.#isOpen = false;
    return isFirst && wants;
  }

  /** Takes what `claim` answered. */
  cancelled(claimed: boolean): void {
    if (claimed) this.#isOpen = true;
  }
}
