import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** The user's documents folder, which desktops name in the user's language; the home folder where there is none. */
export function documentsFolder(home = homedir(), settings = process.env.XDG_CONFIG_HOME || join(home, ".config")) {
  const file = join(settings, "user-dirs.dirs");
  const listing = existsSync(file) ? readFileSync(file, "utf8") : "";
  const named = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(listing)?.[1]?.replace("$HOME", home);
  return [named, join(home, "Documents")].find((folder) => folder && existsSync(folder)) ?? home;
}
