/** Stands in a module's place for a function that it will offer: everything type-checks and starts, only a call fails. */
export function notBuilt(): never {
  throw new Error("This is not built yet.");
}
