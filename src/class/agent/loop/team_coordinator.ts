/** Hands the steps of a plan to workers of several roles. Runs don't do so yet: one model follows the whole plan. */
import { messageOf } from '../../../common/errors';
import type { AgentPlanStep } from '../../../types/agent_plan';
import { AgentCancelled } from '../cancellation';
import { BoundedTaskScheduler } from './task_scheduler';

/**
 * The error text in `check` repeats this number, so both have to change together.
 */
const MAX_STEPS = 32;

export interface AgentDelegationContext {
  parentRunId: string;
  terminalId?: string;
  /** How many workers have passed the work on so far; 0 for the run itself. */
  depth: number;
  signal: AbortSignal;
}

export interface AgentWorker {
  role: string;
  execute(
    step: AgentPlanStep,
    context: AgentDelegationContext,
  ): Promise<{ content: string; metadata?: Record<string, unknown> }>;
}

export interface AgentStepOutcome {
  stepId: string;
  agent: string;
  status: 'completed' | 'failed' | 'blocked';
  /** The worker's answer, or why there is none. */
  content: string;
  metadata?: Record<string, unknown>;
}

export interface AgentDelegationEvent {
  type: 'delegate_started' | 'delegate_completed' | 'delegate_failed' | 'delegate_blocked';
  stepId: string;
  agent: string;
  payload?: { error: string };
}

export class AgentWorkerRegistry {
  private readonly workers = new Map<string, AgentWorker>();

  /**
   * A role is 1 to 64 letters, digits, underscores or hyphens, and can be registered once. Returns
   * the registry itself so that calls can be chained.
   */
  register(worker: AgentWorker): this {
    if (!/^[\w-]{1,64}$/.test(worker.role) || this.workers.has(worker.role))
      throw new Error(`Agent 角色名称为空、不合法或重复：${worker.role}`);
    this.workers.set(worker.role, worker);
    return this;
  }

  get(role: string): AgentWorker | undefined {
    return this.workers.get(role);
  }

  roles(): string[] {
    return [...this.workers.keys()];
  }
}

/**
 * Carries out a plan in waves and records one outcome for each step. A worker's error becomes a
 * failed outcome, but an error thrown by `onEvent` isn't caught here and makes `execute` reject.
 */
export class AgentTeamCoordinator {
  private readonly scheduler: BoundedTaskScheduler;

  constructor(
    private readonly workers: AgentWorkerRegistry,
    maxParallelAgents = 3,
    private readonly maxDepth = 2,
    private readonly onEvent?: (event: AgentDelegationEvent) => void | Promise<void>,
  ) {
    this.scheduler = new BoundedTaskScheduler(maxParallelAgents);
    // A limit of 0 is valid and refuses every delegation, since even the run itself has depth 0.
    if (!Number.isInteger(maxDepth) || maxDepth < 0 || maxDepth > 8)
      throw new RangeError('Agent 委派深度必须是 0 到 8 之间的整数');
  }

  /**
   * Each step begins once all that it depends on is done. If one fails, only those that need it are blocked.
   */
  async execute(steps: AgentPlanStep[], context: AgentDelegationContext): Promise<AgentStepOutcome[]> {
    if (context.depth >= this.maxDepth) throw new Error(`Agent 委派深度已达到限制 ${this.maxDepth}`);
    this.check(steps);
    // The one record of progress: a step without an entry is still pending. Each round must add
    // entries or throw, or the loop would never end.
    const outcomes = new Map<string, AgentStepOutcome>();
    const statusOf = (id: string) => outcomes.get(id)?.status;
    const pending = () => steps.filter(({ id }) => !outcomes.has(id));
    while (pending().length > 0) {
      if (context.signal.aborted) throw new AgentCancelled('Agent 委派已取消');
      const isLost = (id: string) => statusOf(id) === 'failed' || statusOf(id) === 'blocked';
      const blocked = pending().filter(({ dependsOn }) => dependsOn.some(isLost));
      for (const { id: stepId, agent } of blocked) {
        outcomes.set(stepId, { stepId, agent, status: 'blocked', content: '依赖步骤未成功，未执行委派任务' });
        await this.onEvent?.({ type: 'delegate_blocked', stepId, agent });
      }
      // The steps that depend on these are blocked as well, which has to be found out before anything else
      // begins.
      if (blocked.length > 0) continue;
      // A step without dependencies is ready at once, as `every` is true for an empty list.
      const ready = pending().filter(({ dependsOn }) =>
        dependsOn.every((id) => statusOf(id) === 'completed'),
      );
      // By now no pending step has a lost dependency and all ids are known. If still none is
      // ready, the remaining steps wait for each other, as with a needing b and b needing a.
      if (ready.length === 0) throw new Error('Agent 委派计划存在循环依赖');
      // The next round starts only when the whole wave has ended, so a step may wait for steps
      // that it doesn't depend on.
      const wave = await this.scheduler.run(ready, (step) => this.delegate(step, context), context.signal);
      for (const outcome of wave) outcomes.set(outcome.stepId, outcome);
    }
    // Outcomes are stored as they come about; this brings them back into the order of the plan.
    return steps.flatMap(({ id }) => outcomes.get(id) ?? []);
  }

  private check(steps: AgentPlanStep[]): void {
    if (steps.length < 1 || steps.length > MAX_STEPS) throw new Error('Agent 委派步骤数必须为 1 到 32');
    const ids = new Set<string>();
    for (const { id, agent } of steps) {
      if (!id || ids.has(id)) throw new Error(`Agent 委派步骤 ID 为空或重复：${id}`);
      this.requireWorker(agent);
      ids.add(id);
    }
    // Needs a second pass, because a step may depend on one that is listed after it.
    for (const { id, dependsOn } of steps)
      if (dependsOn.some((other) => other === id || !ids.has(other)))
        throw new Error(`Agent 委派步骤 ${id} 包含未知或自身依赖`);
  }

  private requireWorker(role: string): AgentWorker {
    const worker = this.workers.get(role);
    if (!worker) throw new Error(`Agent 角色未注册：${role}`);
    return worker;
  }

  private async delegate(step: AgentPlanStep, context: AgentDelegationContext): Promise<AgentStepOutcome> {
    const { id: stepId, agent } = step;
    const worker = this.requireWorker(agent);
    await this.onEvent?.({ type: 'delegate_started', stepId, agent });
    let outcome: AgentStepOutcome;
    try {
      // The worker gets a copy of the context, one level deeper. If it delegates with that copy,
      // the depth check in `execute` ends the chain.
      const answer = await worker.execute(step, { ...context, depth: context.depth + 1 });
      outcome = { stepId, agent, status: 'completed', ...answer };
    } catch (error) {
      const content = messageOf(error);
      await this.onEvent?.({ type: 'delegate_failed', stepId, agent, payload: { error: content } });
      // Returned rather than thrown, so that the rest of the wave keeps its outcomes and only
      // dependent steps are blocked.
      return { stepId, agent, status: 'failed', content };
    }
    // Stands outside the `try`, so an error in the event handler isn't taken for a failure of the
    // worker.
    await this.onEvent?.({ type: 'delegate_completed', stepId, agent });
    return outcome;
  }
}
