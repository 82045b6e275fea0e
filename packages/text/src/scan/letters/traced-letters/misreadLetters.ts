/** The traced characters of a drawn word that were read as others. Empty where the reading can't be held against the word. */
export function misreadLetters(word: string, read: string, traced: string): string[] {
  const wanted = [...word];
  const seen = [...read.trim().replace(/^['"`.,·]|['"`.,·]$/g, "")];
  if (seen.length !== wanted.length) return [];
  return [...new Set(wanted.filter((character, index) => traced.includes(character) && seen[index] !== character))];
}
