export interface ClosedMark<Operation> {
  /** The one that began the marked content. */
  readonly operation: Operation;
  /** Whether nothing was drawn in it. */
  isEmpty: boolean;
}

/** Each piece of marked content as it ends, inner ones before those around them. */
export function* closedMarks<Operation extends { readonly op: string }>(
  operations: Iterable<Operation>,
  draws: (operation: Operation) => boolean,
): Generator<ClosedMark<Operation>, void> {
  const open: ClosedMark<Operation>[] = [];
  for (const operation of operations) {
    if (operation.op === "BDC" || operation.op === "BMC") open.push({ operation, isEmpty: true });
    else if (operation.op === "EMC") {
      const mark = open.pop();
      if (mark) yield mark;
    } else if (open.at(-1)?.isEmpty && draws(operation)) {
      for (let at = open.length - 1; open[at]?.isEmpty; at--) open[at].isEmpty = false;
    }
  }
}
