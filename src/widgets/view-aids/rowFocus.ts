/** What can have the focus. */
export const CONTROL = ":is(a[href], button, input, select, textarea, [tabindex]):not(:disabled, [hidden])";

/** Where a control stood in a list or a table. */
export interface ListRow {
  readonly element: Element;
  readonly list: Element;
  readonly index: number;
}

export function rowOf(control: Element | null): ListRow | null {
  const element = control?.closest("li, tr");
  const list = element?.parentElement;
  return element && list ? { element, list, index: [...list.children].indexOf(element) } : null;
}

/** The first control of the row, or once that has gone of the one that took its place. Null when the whole list has gone. */
export function controlNear({ element, list, index }: ListRow): HTMLElement | null {
  if (!list.isConnected) return null;
  const row = element.isConnected ? element : (list.children[index] ?? list.lastElementChild);
  return row?.querySelector<HTMLElement>(CONTROL) ?? null;
}
