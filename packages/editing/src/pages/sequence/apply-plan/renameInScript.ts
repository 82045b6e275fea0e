/** The new names of fields by their former ones. */
export type NewNames = ReadonlyMap<string, string>;

/** A quoted text of a script, with the bracket or comma before it, or the call whose first text is no field's name. */
const QUOTED = /((?:AFSimple_Calculate|alert)\s*\(\s*|[([,]\s*)?(["'])((?:\\.|(?!\2)[^\\])*)\2/gs;

/** Fields are named in calls and lists. Elsewhere a text is a word, which a field's value is compared with for instance. */
export function renameInScript(script: string, newNames: NewNames): string {
  return script.replace(QUOTED, (all, before: string | undefined, quote: string, written: string) => {
    if (!before || !/^[([,]/.test(before)) return all;
    const text = written.replace(/\\(.)/gs, "$1");
    const renamed = renameInText(text, newNames);
    return renamed === text ? all : before + quote + renamed.replace(/[\\"']/g, "\\$&") + quote;
  });
}

/** Of "order.price, tax" the fields "order.price" and "tax" can have new names, and the group "order". */
export function renameInText(text: string, newNames: NewNames): string {
  const renamed = (name: string) => newNames.get(name) ?? name;
  const parts = text.split(/(,\s*)/).map((name) => newNames.get(name) ?? name.replace(/^[^.]+/, renamed));
  return newNames.get(text) ?? parts.join("");
}
