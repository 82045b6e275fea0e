/** A new record's members, or a function that gives them from the record as it is. */
export type Patch<State, Members = Partial<State>> = Members | ((state: State) => Members);

export interface Subscribable {
  /** Returns the function that removes the listener. Adding the same one twice keeps one. */
  subscribe(listener: () => void): () => void;
}

/**
 * One record that everyone may read and follow. A change makes a new record, so that readers compare by identity.
 * `Members` are those that `set` takes.
 */
export class Store<State extends object, Members = Partial<State>> implements Subscribable {
  readonly #listeners = new Set<() => void>();
  #state: State;

  constructor(state: State) {
    this.#state = state;
  }

  readonly get = (): State => this.#state;

  /** Puts the members over the record, nested records whole, and tells every listener, even when nothing differs. */
  set(patch: Patch<State, Members>): void {
    const members = typeof patch === "function" ? (patch as (state: State) => Members)(this.#state) : patch;
    this.replace({ ...this.#state, ...members });
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  };

  protected replace(state: State): void {
    this.#state = state;
    for (const listener of [...this.#listeners]) {
      if (!this.#listeners.has(listener)) continue;
      try {
        listener();
      } catch (error) {
        // One view that fails must not leave the others with an old record, nor stop the command that changed it.
        console.error("A listener of a store failed:", error);
      }
    }
  }
}
