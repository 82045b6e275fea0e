/*
 * Holds the decisions about updates as functions that keep no state and read no files. Updates
 * gathers the facts, has the install kind worked out once in its constructor, and asks for a
 * reason against updating before it checks. Failures become fixed sentences here before they enter
 * a status, and a ready status passes the restart rule.
 */
import { isAbsolute } from "node:path";
import type { UpdateStatus } from "@quorvel/core/bridge/shell";
import type { FlatValues } from "../../platform/updates/releaseFeed";
import { PRODUCT } from "../../product";

/** How this copy came onto the computer. */
export type InstallKind = "unpackaged" | "portable" | "nsis" | "appimage" | "deb" | "mac" | "other";

export interface InstallFacts {
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  readonly settings: NodeJS.ProcessEnv;
  /** What the package says of itself. */
  readonly packageType: string | null;
}

/**
 * The order decides when several facts hold: a development run is unpackaged whatever its
 * environment says, and APPIMAGE wins over a package type of deb.
 */
export function installKind({ platform, isPackaged, settings, packageType }: InstallFacts): InstallKind {
  if (!isPackaged) return "unpackaged";
  if (platform === "win32") return settings.PORTABLE_EXECUTABLE_DIR ? "portable" : "nsis";
  if (platform === "linux" && settings.APPIMAGE) return "appimage";
  if (platform === "linux" && packageType === "deb") return "deb";
  return platform === "darwin" ? "mac" : "other";
}

/**
 * Just the boolean true counts, so the text "true" asks for no token, and neither does a missing
 * feed.
 */
export function needsToken(feed: FlatValues | null): boolean {
  return feed?.provider === "github" && feed.private === true;
}

/**
 * nsis and appimage have no entry, which lets whyNoUpdates go on to the feed and the token. A new
 * kind without an entry would count as able to update.
 */
const OWN_REASONS: Partial<Record<InstallKind, string>> = {
  unpackaged: "Updates work only in the installed app.",
  portable: `The portable app does not update itself. Download the new version, or install ${PRODUCT} to get updates automatically.`,
  deb: "This copy was installed from a .deb package, so it does not update itself. Install the new .deb to update, or use the AppImage to get updates automatically.",
  // The system takes updates for signed applications only.
  mac: `This copy of ${PRODUCT} on Mac does not update itself. Download the new version to update.`,
  other: `This copy of ${PRODUCT} does not update itself.`,
};

/** Why this copy doesn't update itself; null when it does. */
export function whyNoUpdates(kind: InstallKind, hasFeed: boolean, lacksToken: boolean): string | null {
  const reason = OWN_REASONS[kind];
  if (reason) return reason;
  // Without this test a copy with no feed would pass as able to update: needsToken gives false for
  // null, so lacksToken is false too.
  if (!hasFeed) return "This build has no update feed.";
  return lacksToken
    ? "This build was made without access to the update server, so it does not check for updates. Install the next release to get updates automatically."
    : null;
}

export interface AppImageFacts {
  readonly path: string | undefined;
  readonly exists: boolean;
  readonly isFolderWritable: boolean;
}

/** Why an AppImage can't replace its own file; null when it can. Told before anything is downloaded. */
export function appImageInstallProblem({ path, exists, isFolderWritable }: AppImageFacts): string | null {
  // The path comes from the environment, so its form is tested first. A relative path such as "a"
  // ends here even when exists is true.
  if (!path || !isAbsolute(path) || path.includes("\0")) {
    return `This copy of ${PRODUCT} cannot find the AppImage file it started from, so it cannot update itself. Download the new version.`;
  }
  if (!exists) {
    return "The AppImage file this copy started from is gone, so it cannot update itself. Download the new version.";
  }
  // The folder counts rather than the file, since putting a new file in the old one's place needs
  // write access to the folder.
  return isFolderWritable
    ? null
    : `${PRODUCT} is in a folder you cannot change, so it cannot update itself. Move the AppImage to a folder of your own, or download the new version.`;
}

/**
 * The first match wins, so a network failure that also mentions 404 is told as a network failure.
 * The word boundaries keep longer numbers out: "error 4040" matches nothing.
 */
const ERROR_TEXTS: readonly [RegExp, string][] = [
  [
    /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ERR_INTERNET_DISCONNECTED|ERR_NAME_NOT_RESOLVED|net::/i,
    "The update server could not be reached. Check the internet connection and try again.",
  ],
  [/\b40[13]\b/, "The update server refused the request."],
  [/\b404\b/, "No update was found on the update server."],
  [/sha512|checksum/i, "The downloaded update was damaged. It will be downloaded again."],
];

/** A sentence for the person. The error's own words may hold addresses and keys. */
export function updateErrorText(message: string): string {
  const found = ERROR_TEXTS.find(([pattern]) => pattern.test(message));
  return found?.[1] ?? "The update could not be checked or downloaded.";
}

/**
 * Ignores the status's own canRestart, which Updates stores as false and works out afresh when its
 * current status is read.
 */
export function canRestartToUpdate(status: UpdateStatus, unsaved: readonly string[]): boolean {
  return status.kind === "ready" && unsaved.length === 0;
}

/** What the person is told who asked for updates. */
export function manualCheckMessage(status: UpdateStatus, currentVersion: string): { message: string; detail?: string } {
  // Needs the status as the current getter gives it; the stored one would ask for saving even with
  // nothing unsaved.
  switch (status.kind) {
    case "none":
      return { message: `${PRODUCT} ${currentVersion} is the latest version.` };
    case "downloading":
      return {
        message: `${PRODUCT} ${status.version} is available.`,
        detail: "It is downloading in the background. You will be told when it is ready to install.",
      };
    case "ready":
      return {
        message: `${PRODUCT} ${status.version} is ready to install.`,
        detail: status.canRestart
          ? `Restart ${PRODUCT} to install it, or it installs when you next close the app.`
          : `Save your drawings first, then restart ${PRODUCT} to install it. It also installs when you next close the app.`,
      };
    case "error":
      return { message: "Could not check for updates.", detail: status.message };
    default:
      return { message: "Checking for updates..." };
  }
}
