/** The name, or one with a number behind it: "plan (2).pdf". What is given is taken from then on. */
export function uniqueName(name: string, taken: Set<string>): string {
  const { stem, ending } = nameParts(name);
  let free = name;
  for (let copy = 2; taken.has(free.toLowerCase()); copy++) free = `${stem} (${copy})${ending}`;
  taken.add(free.toLowerCase());
  return free;
}

/** The name may be a path: the dots of its folders begin no ending. */
export function nameParts(name: string): { readonly stem: string; readonly ending: string } {
  const dot = name.lastIndexOf(".");
  const hasEnding = dot > name.lastIndexOf("/") + 1;
  return hasEnding ? { stem: name.slice(0, dot), ending: name.slice(dot) } : { stem: name, ending: "" };
}
