import { budgetForMemory } from "@quorvel/viewer/rendering/memoryBudget";
import { heavySheets, SEGMENTS, show } from "./heavySheets";
import type { Result } from "./timing";

const MB = 1e6;
const DEVICE_GIB = 4;
/** By then the picture cache is full, so that what grows on would grow for ever. */
const FULL_AFTER = 25;

/** Pages through heavy sheets, one after the other, and stays at the last. `npm run bench memory 200` takes more of them. */
export async function run(sheets = "35"): Promise<Result[]> {
  Object.defineProperty(navigator, "deviceMemory", { value: DEVICE_GIB });
  const count = Math.max(Number(sheets), FULL_AFTER + 1);
  const bytes = heavySheets(count);
  const before = await pageMemory();
  const { viewer, close } = await show(bytes);
  const scheduler = viewer.scheduler!;
  let full = before;
  for (let page = 0; page < count; page++) {
    viewer.goToPage(page);
    const isBusy = () => !viewer.pagePicture(page) || scheduler.pending || scheduler.inFlight.length > 0;
    while (isBusy()) await new Promise((resolve) => setTimeout(resolve, 50));
    if (page === FULL_AFTER) full = await pageMemory();
  }
  const after = await pageMemory();
  const pictures = scheduler.cache.bytes + viewer.pictureBytes.bytes;
  await close();

  const name = `${count} sheets of ${SEGMENTS.toLocaleString("en")} segments`;
  return [
    {
      name: `Kept after ${name}, against the budget of a device with ${DEVICE_GIB} GB`,
      ours: after.held - before.held + pictures / MB,
      reference: budgetForMemory(DEVICE_GIB).totalBytes / MB,
      unit: "MB",
    },
    {
      name: `The page's process after ${name}, against after ${FULL_AFTER}`,
      ours: after.process,
      reference: full.process,
      unit: "MB",
    },
  ];
}
