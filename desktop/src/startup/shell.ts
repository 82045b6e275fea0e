import type { ThemePrefs } from "@quorvel/core/theme/prefs";
import type { PageLink } from "../bridge/pageLink";
import type { DrawingFiles } from "../files/openAndSave";
import type { DesktopHost } from "../platform/desktopHost";
import type { Updates } from "../system/updates/updates";
import type { MainWindow } from "../window/mainWindow";

/** What the features of the shell share. There is one of each. */
export interface Shell {
  readonly host: DesktopHost;
  /** Messages from and to the page. */
  readonly page: PageLink;
  readonly window: MainWindow;
  readonly drawings: DrawingFiles;
  readonly updates: Updates;
  /** The appearance that the person chose. */
  theme: ThemePrefs;
}
