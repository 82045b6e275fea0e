// Opens the application's window with the drawings named on the command line. This first part of the program only starts
// the browser. All the rest is read meanwhile: whatever is imported here makes every start longer.
import { homedir } from "node:os";
import { join } from "node:path";
import { Launch } from "./platform/launch";
import { PRODUCT } from "./product";
import { firstWindow } from "./startup/firstWindow";
import { applyMemorySwitches } from "./startup/memorySwitches";

const settings = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
const userData = process.env.QUORVEL_PDF_USER_DATA || join(settings, PRODUCT);
const launch = new Launch({ userData, program: import.meta.filename });

// As scripts/manyThreads.cjs does for npm start, where it is too late here.
process.env.UV_THREADPOOL_SIZE ??= "32";

async function start(): Promise<void> {
  applyMemorySwitches(launch.switches);
  if (!(await launch.lock())) {
    console.error(`${PRODUCT} is running already: its window has been given the drawings.`);
    process.exit();
  }
  const opening = launch.openBrowser(firstWindow(userData));
  const { openApplication } = await import("./startup/openApplication");
  await openApplication(launch, opening);
}

start().catch(async (error: Error) => {
  console.error(error.message);
  launch.unlock(); // nobody would open the drawings of a start from now on
  const { tellFailedStart } = await import("./startup/openApplication");
  await tellFailedStart(error);
  process.exit(1);
});
