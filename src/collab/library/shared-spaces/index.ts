export type { FoundProject, ProjectsApi } from "./ProjectsApi";
export {
  addSharedProject,
  dropSharedProject,
  isShared,
  mayHaveSharedProjects,
  projectsApi,
  refreshSharedProjects,
  sharedProjectIds,
} from "./sharedProjects";
