// Runs in the renderer worker before the renderer's own script does.
import { keepAlphaChannels } from "./alpha";
import { keepTransforms } from "./keptTransform";
import { installLightPaths } from "./lightPaths";
import { unpackPaths } from "./unpackedPaths";

keepAlphaChannels(globalThis.OffscreenCanvas);
installLightPaths(globalThis);
keepTransforms(globalThis);
unpackPaths(globalThis);
