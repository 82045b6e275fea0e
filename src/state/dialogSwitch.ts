import { Store } from "./store";

/** Which of a few dialogs is open, if any. Whoever opens one needs to know nothing else of it. */
export class DialogSwitch<Dialog> extends Store<{ readonly open: Dialog | null }> {
  constructor() {
    super({ open: null });
  }

  /** Null closes it. */
  readonly show = (dialog: Dialog | null): void => this.set({ open: dialog });

  /** For long work that was begun in the dialog that is open now: closes that one, and none that was opened since. */
  closerOfThis(): () => void {
    const state = this.get();
    return () => this.get() === state && this.show(null);
  }
}
