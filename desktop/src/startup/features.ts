import { answerDrawings } from "../files/answerDrawings";
import { answerBesideDrawing } from "../files/beside-drawing/answerBesideDrawing";
import { openLostDrawings } from "../files/lostDrawings";
import { keepOpenSet } from "../files/openSet";
import { answerOutputFolder } from "../files/output-folder/answerOutputFolder";
import { answerSearchIndexes } from "../files/search-index/answerSearchIndexes";
import { answerStreamSaves } from "../files/stream-save/answerStreamSaves";
import { answerSigning } from "../signing/signingChannels";
import { answerDefaultPdfApp } from "../system/answerDefaultPdfApp";
import { answerUpdates } from "../system/updates/answerUpdates";
import { answerWebPages } from "../web-page/printWebPage";
import { answerMenus } from "../window/menus/shellActions";
import { answerPreferences } from "../window/preferences/answerPreferences";
import type { Shell } from "./shell";

/**
 * Everything that the page can ask of the shell. Each feature answers channels of its own, through `shell.page`, and
 * begins here, before the window is made.
 */
export const FEATURES: readonly ((shell: Shell) => void)[] = [
  answerDrawings,
  openLostDrawings,
  keepOpenSet,
  answerStreamSaves,
  answerOutputFolder,
  answerBesideDrawing,
  answerSearchIndexes,
  answerSigning,
  answerPreferences,
  answerMenus,
  answerDefaultPdfApp,
  answerUpdates,
  answerWebPages,
];
