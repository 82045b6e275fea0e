/** Stands for a function that has a name, but no code: only a call fails. */
export function notBuilt(): never {
  throw new Error("This is not built yet.");
}
