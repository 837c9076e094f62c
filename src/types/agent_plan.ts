export interface AgentPlanStep {
  /** Consists of letters, digits, "_" and "-", and is unique within the plan. */
  id: string;
  title: string;
  description: string;
  /** The ids of earlier steps that must be done before this one. */
  dependsOn: string[];
  /** The role that carries out the step. */
  agent: string;
}

/** The model's plan for a task. It guides the model and is shown as progress, but it permits nothing. */
export interface AgentPlan {
  version: 1;
  objective: string;
  steps: AgentPlanStep[];
  /** ISO 8601, UTC. */
  createdAt: string;
}
