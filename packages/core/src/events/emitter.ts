/** Called with the payload of its event. */
export type Listener<Payload> = (payload: Payload) => void;

export interface EmitterOptions<Events extends object> {
  /** Takes the errors of listeners; without it `emit` throws them once every listener has run. */
  onListenerError?: (error: unknown, event: keyof Events) => void;
}

/** One registration. The same function may be registered several times: each time is a record of its own. */
interface ListenerRecord {
  readonly listener: Listener<never>;
  readonly once: boolean;
}

/** A synchronous emitter of named events, each with one payload: `Events` maps an event's name to its payload. */
export class Emitter<Events extends object> {
  /** Lists are replaced, never changed in place, so that an emit can walk the list it started with. */
  readonly #records = new Map<keyof Events, readonly ListenerRecord[]>();
  readonly #onListenerError: EmitterOptions<Events>["onListenerError"];

  constructor(options: EmitterOptions<Events> = {}) {
    this.#onListenerError = options.onListenerError;
  }

  /** Adds a listener and returns the function that removes this one registration. */
  on<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): () => void {
    return this.#add(event, { listener, once: false });
  }

  /** Like `on`, for the next emit alone. */
  once<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): () => void {
    return this.#add(event, { listener, once: true });
  }

  /** Removes every registration of this function for the event. */
  off<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): void {
    this.#keep(event, (record) => record.listener !== listener);
  }

  /** Calls the listeners in the order they were added; one that throws does not stop the others. */
  emit<Name extends keyof Events>(
    event: Name,
    ...[payload]: undefined extends Events[Name] ? [payload?: Events[Name]] : [payload: Events[Name]]
  ): void {
    const errors: unknown[] = [];
    for (const record of this.#records.get(event) ?? []) {
      if (!this.#records.get(event)?.includes(record)) continue;
      if (record.once) this.#remove(event, record);
      try {
        (record.listener as Listener<Events[Name]>)(payload as Events[Name]);
      } catch (error) {
        if (this.#onListenerError) this.#onListenerError(error, event);
        else errors.push(error);
      }
    }
    if (errors.length === 1) throw errors[0];
    if (errors.length > 1) throw new AggregateError(errors, `${errors.length} listeners for "${String(event)}" threw`);
  }

  /** How many listeners one event has, or all events together. */
  listenerCount(event?: keyof Events): number {
    if (event !== undefined) return this.#records.get(event)?.length ?? 0;
    return [...this.#records.values()].reduce((count, records) => count + records.length, 0);
  }

  /** Removes the listeners of one event, or of all. */
  clear(event?: keyof Events): void {
    if (event === undefined) this.#records.clear();
    else this.#records.delete(event);
  }

  #add(event: keyof Events, record: ListenerRecord): () => void {
    this.#records.set(event, [...(this.#records.get(event) ?? []), record]);
    return () => this.#remove(event, record);
  }

  #remove(event: keyof Events, record: ListenerRecord): void {
    this.#keep(event, (other) => other !== record);
  }

  #keep(event: keyof Events, test: (record: ListenerRecord) => boolean): void {
    const kept = (this.#records.get(event) ?? []).filter(test);
    if (kept.length > 0) this.#records.set(event, kept);
    else this.#records.delete(event);
  }
}
