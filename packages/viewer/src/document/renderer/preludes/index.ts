// Runs in the renderer worker before the renderer's own script does.
import { keepAlphaChannels } from "./alpha";
import { installLightPaths } from "./lightPaths";

keepAlphaChannels(globalThis.OffscreenCanvas);
installLightPaths(globalThis);
