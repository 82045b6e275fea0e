/** What to tell a person of something that was thrown. */
export function messageOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  // Browsers have no words for that.
  if (error.name === "QuotaExceededError") return "the browser has no room left to keep it";
  return error.message;
}
