/** A subject as the name of a file, on every system. */
export function idFileName(subject: string): string {
  return subject.replace(/[\\/:*?"<>|]+/g, " ").trim() || "digital-id";
}
