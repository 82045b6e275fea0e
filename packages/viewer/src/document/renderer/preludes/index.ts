// Runs in the renderer worker before the renderer's own script does.
import { keepAlphaChannels } from "./alpha";
import { installLightPaths } from "./lightPaths";
import { keepPathsPlain } from "./plainPaths";

keepAlphaChannels(globalThis.OffscreenCanvas);
installLightPaths(globalThis);
keepPathsPlain(globalThis);
