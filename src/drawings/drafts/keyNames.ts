const NAME_LENGTH = 120;

/** As much of a drawing's name as the keys of its drafts have. */
export function nameForKey(name: string): string {
  return name.slice(0, NAME_LENGTH);
}

/** The part of a draft's key that tells its drawing's name. */
export function nameInKey(key: string): string {
  return key.slice(0, key.lastIndexOf("|", key.lastIndexOf("|") - 1));
}
