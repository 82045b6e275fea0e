import type { UpdateStatus } from "@quorvel/core/bridge";

export interface UpdateText {
  readonly text: string;
  /** Not while something is unsaved. */
  readonly offersRestart: boolean;
}

/** Null while there is nothing to install. */
export function updateNoticeText(status: UpdateStatus): UpdateText | null {
  if (status.kind !== "ready") return null;
  const name = status.version ? `Quorvel PDF ${status.version}` : "A new version of Quorvel PDF";
  const what = status.canRestart
    ? "Restart to install."
    : "Save your drawings to restart and install. It also installs when you close the app.";
  return { text: `Update ready: ${name}. ${what}`, offersRestart: status.canRestart };
}

/** What "Later" remembers, so that the next version is told of again. */
export function versionKey(status: UpdateStatus): string {
  return status.kind === "ready" ? status.version || "new" : "";
}
