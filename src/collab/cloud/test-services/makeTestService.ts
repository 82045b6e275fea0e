/*
 * Picks the routes that play one service and wraps them as an Http, so connectors can use it in
 * place of the network. Each call builds new routes with their own state, so two results for the
 * same service do not share files.
 */
import type { CloudServiceId } from "@app/model/hub/accounts";
import type { Http } from "../connectors/http";
import { autodeskRoutes } from "./autodeskService";
import { docuSignRoutes } from "./docuSignService";
import { samplePlan } from "./samplePlan";
import { boxRoutes, dropboxRoutes, egnyteRoutes, graphRoutes, procoreRoutes } from "./storageServices";
import { type TestRoute, testHttp } from "./testService";

/** Lets people try a service without an account there. What they store lasts until the page is closed. */
export async function makeTestService(service: CloudServiceId): Promise<Http> {
  return testHttp(service, routesOf(service, await samplePlan()));
}

/**
 * There is no default case, so under strict null checks a new service id fails to compile until it
 * is handled. The error for "local" reaches callers as a rejected promise.
 */
function routesOf(service: CloudServiceId, plan: Uint8Array): readonly TestRoute[] {
  switch (service) {
    case "onedrive":
    case "sharepoint":
      return graphRoutes(service, plan);
    case "box":
      return boxRoutes(plan);
    case "dropbox":
      return dropboxRoutes(plan);
    case "egnyte":
      return egnyteRoutes(plan);
    case "procore":
      return procoreRoutes(plan);
    case "autodesk":
      return autodeskRoutes(plan);
    case "docusign":
      return docuSignRoutes();
    case "local":
      throw new Error("No test service for that account.");
  }
}
