import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { Emitter } from "@quorvel/core/events/emitter";
import type { DesktopHost, UpdateEvents, UpdateService } from "../../platform/desktopHost";

/** For trying out what the application does about updates: it finds, downloads and installs nothing. */
export function makeFakeUpdateService(host: DesktopHost): UpdateService {
  const events = new Emitter<UpdateEvents>();
  return {
    events,
    check: async () => events.emit("checking"),
    install(options) {
      writeFileSync(join(host.userData, "fake-install.json"), JSON.stringify(options));
      host.quit();
    },
    keepOpen() {},
  };
}
