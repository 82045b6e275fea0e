import { folderParts, PORTFOLIO_LIMITS } from "@quorvel/editing/pages/files/portfolio";

/** The sentence that says what is wrong with a typed folder; null for one that can be made. Empty is the top. */
export function checkPortfolioFolder(folder: string): string | null {
  const names = folder.split(/[/\\]/).map((name) => name.trim());
  if (names.some((name) => name === "." || name === ".." || name.includes(":"))) {
    return 'A folder name cannot be "." or "..", or hold a colon.';
  }
  const isDeep = folderParts(folder).length > PORTFOLIO_LIMITS.folderDepth;
  return isDeep ? `A folder can be at most ${PORTFOLIO_LIMITS.folderDepth} levels deep.` : null;
}
