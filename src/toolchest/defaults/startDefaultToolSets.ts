import { chestStore } from "../model/toolChest";
import { seedDefaultToolSets } from "./seeding";
import { syncDefaultsRecord } from "./sync";

/** For start-up. New sets show once the server has told whether the person deleted them on another machine. */
export async function startDefaultToolSets(): Promise<void> {
  try {
    if (seedDefaultToolSets()) await syncDefaultsRecord();
  } finally {
    chestStore.set({ unsettled: [] });
  }
}
