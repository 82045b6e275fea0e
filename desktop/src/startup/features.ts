import { answerDrawings } from "../files/openAndSave";
import type { Shell } from "./shell";

/**
 * Everything that the page can ask of the shell. Each feature answers channels of its own, through `shell.page`, and
 * begins here, before the window is made.
 */
export const FEATURES: readonly ((shell: Shell) => void)[] = [answerDrawings];
