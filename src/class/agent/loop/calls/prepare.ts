/** Turns what the model asks for into exactly what would be carried out, or says why that can't be. */

import { newId } from '../../../../common/common';
import { Refusal } from '../../../../common/errors';
import { say, sayNames } from '../../../../common/say';
import { hostPlatform } from '../../../../local/host';
import { hasAgentCapabilities } from '../../../../rules/agent_capabilities';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall, AskedToolCall } from '../../../../types/agent_message';
import type { AgentModelResponse } from '../../../../types/agent_model';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../../types/agent_resource';
import { renameCalls } from '../../../ai/protocols/rename_calls';
import { parseJson } from '../../../parse_json';
import { AgentCancelled } from '../../cancellation';
import { ADDRESS_TOOLS } from '../../policy/known_addresses';
import { contextError } from '../../policy/local_errors';
import { holdsRedactionMark, REDACTED } from '../../policy/redaction';
import {
  agentResourceRefKey,
  formatAgentBoundTargetContext,
  isRetiredConnection,
  isRetiredResource,
  parseAgentResourceRef,
} from '../../policy/resource_refs';
import { workWithTexts } from '../../records/long_texts';
import { tasksOf } from '../../records/made_up_addresses';
import { freezeServerCall } from '../../resources/saved_connections';
import { hasExecutorFor, targetsOf } from '../../tools/registry';
import type { AgentTool, AgentToolDefinition } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import { parseCallArguments } from './call_arguments';
import { noteMachines, refuseUnnamedMachines } from './other_machines';
import type { PreparedCall } from './prepared_call';

/** There is no such tool: the model has made it up. */
export class UnknownTool extends Refusal {}

/** Preparing a call changes nothing anywhere, so it can be repeated whenever there is a doubt. */
export async function prepareCall(
  run: ActiveRun,
  call: AskedToolCall,
  signal = run.signal,
): Promise<PreparedCall> {
  const written = parseCallArguments(call);
  const known = run.dependencies.tools.get(call.name);
  if (!known) throw new UnknownTool(say('AGENT_TOOL_MISSING', { name: call.name }));
  run.assertLocalRun();
  const { platformCapabilities, boundTargets, boundResources, exposedTo } = run.checkpoint;
  const values = withoutEmptyOptions(known.definition, withValuesOfTexts(known.definition, written));
  const given = withRefs(known, values, boundTargets);
  const args = known.localExecutionClass ? given : withPlainPaths(known, given);
  const tool = known.riskOf ? { ...known, risk: known.riskOf(args) } : known;
  const missing = tool.requiredPlatformCapabilities?.find((one) => !platformCapabilities.includes(one));
  if (missing) throw new Refusal(say('AGENT_CAPABILITY_OFF', { capability: missing }));
  requireArguments(tool.definition, args);
  if (!tool.localExecutionClass) refuseUnknownArguments(tool.definition, args);

  const shared = { runId: run.id, permissionMode: run.permissionMode, exposedTo, call, tool };
  const hasTarget = tool.targetKinds !== undefined && tool.targetKinds.length > 0;
  const targetRef = hasTarget
    ? chooseTarget(tool, args.targetRef, boundTargets, run.boundResources())
    : undefined;
  if (targetRef?.kind !== 'local') {
    if (tool.localExecutionClass) throw contextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    const whole = wholeArguments(args, targetRef, call);
    // The person is asked about these exact arguments, not about what the model has written in their place.
    const exact = { ...call, arguments: JSON.stringify(args) };
    const hasMadeUpAddress = await sendsWhatWasRead(run, call.name, args);
    const frozen = freezeServerCall(call.name, whole, boundResources);
    return { ...shared, call: exact, targetRef, hasMadeUpAddress, ...frozen };
  }

  const port = run.request.localExecution;
  if (!port || !tool.localExecutionClass) throw contextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  const isHeldToNames = hostPlatform() === 'windows' && run.permissionMode !== 'full_access';
  // Even to prepare the call, the program looks at its paths.
  if (isHeldToNames)
    refuseUnnamedMachines(args, [
      ...tasksOf(run.id),
      ...run.localSnapshots.map(({ initialCwd }) => initialCwd),
    ]);
  // The request has the id of this call, so that no other call's approval can be used for it.
  const asked = { runId: run.id, callId: call.id, target: targetRef, tool, signal };
  const localCall = await port.prepareCall({ ...asked, arguments: { ...args, targetRef } });
  run.assertLocalRun();
  if (localCall.signal.aborted) throw new AgentCancelled(say('AGENT_CANCELLED'));
  const { arguments: resolved, digest, changesProgram } = localCall;
  // With full access the model may have made up the machine, which no other task should then trust.
  if (isHeldToNames) noteMachines(resolved);
  const exact = { ...call, arguments: JSON.stringify(resolved) };
  return { ...shared, targetRef, localCall, changesProgram, call: exact, arguments: resolved, digest };
}

/** In the other modes the person is asked about each address, or about none. */
async function sendsWhatWasRead(
  { id, permissionMode, checkpoint }: ActiveRun,
  tool: string,
  args: Record<string, unknown>,
): Promise<boolean> {
  if (permissionMode !== 'auto' || !ADDRESS_TOOLS.includes(tool)) return false;
  const instructions = checkpoint.messages.filter(({ role }) => role === 'system');
  return workWithTexts('isMadeUpAddress', id, args, instructions.map(({ content }) => content).join('\n'));
}

/**
 * The arguments as a tool for servers gets them. A model can't write `found` itself, as no tool has a
 * parameter of that name.
 */
export const wholeArguments = (
  args: Record<string, unknown>,
  targetRef: AgentResourceRef | undefined,
  { found }: Pick<AskedToolCall, 'found'>,
) => ({ ...args, ...(targetRef && { targetRef }), ...(found && { found }) });

/** Some models write a list or an object as JSON within a text. */
function withValuesOfTexts(
  { parameters }: AgentToolDefinition,
  { targetRef, ...args }: Record<string, unknown>,
): Record<string, unknown> {
  const target = targetRef !== undefined && { targetRef: meantBy({ type: 'object' }, targetRef) };
  return { ...(meantBy(parameters, args) as object), ...target };
}

function meantBy(schema: unknown, value: unknown): unknown {
  if (!isPlainRecord(schema)) return value;
  const { type, items, properties } = schema;
  if (typeof value === 'string') {
    const meant = type === 'array' || type === 'object' ? parseJson(value) : undefined;
    return Array.isArray(meant) || isPlainRecord(meant) ? meantBy(schema, meant) : value;
  }
  if (Array.isArray(value)) return value.map((one) => meantBy(items, one));
  if (!isPlainRecord(value) || !isPlainRecord(properties)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => [name, meantBy(properties[name], part)]),
  );
}

/**
 * Some services have the model fill in every parameter, so an empty value of an optional one counts as left
 * out.
 */
function withoutEmptyOptions(
  { parameters: { required = [] } }: AgentToolDefinition,
  args: Record<string, unknown>,
): Record<string, unknown> {
  const isNeeded = (name: string) => Array.isArray(required) && required.includes(name);
  const isEmpty = (value: unknown) => value === '' || value === null;
  return Object.fromEntries(
    Object.entries(args).filter(([name, value]) => isNeeded(name) || !isEmpty(value)),
  );
}

/**
 * Fills in the resources of a call that names several. If the run has only one resource, the model needn't
 * name it; otherwise a file of this machine could be meant. An approval is for the resource that the call
 * changes.
 */
function withRefs(
  tool: AgentTool,
  args: Record<string, unknown>,
  boundTargets: readonly AgentResourceRef[],
): Record<string, unknown> {
  const { refs = [] } = tool;
  const changed = refs.at(-1);
  if (!changed) return args;
  const [target, ...others] = boundTargets;
  const only = others.length === 0 && target ? refs.map((name) => [name, target]) : [];
  const named = { ...Object.fromEntries(only), ...args };
  return { ...named, targetRef: named[changed] };
}

/** Removes the slash at the end of a folder's path: all that follows accepts only one spelling of a path. */
export function withPlainPaths(
  { paths }: Pick<AgentTool, 'paths'>,
  args: Record<string, unknown>,
): Record<string, unknown> {
  const isPath = (name: string) => name === 'cwd' || Object.hasOwn(paths, name);
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => [
      name,
      isPath(name) && typeof value === 'string' ? value.replace(/(?<=[^/])\/$/, '') : value,
    ]),
  );
}

/**
 * Refuses a command with masked secrets. The model could write a text back with the masks in it, and the
 * secrets would be gone for good.
 */
export function refuseRedactedCommand(call: AgentModelToolCall): void {
  const { command } = parseCallArguments(call);
  if (typeof command !== 'string' || !holdsRedactionMark(command)) return;
  throw new Refusal(say('AGENT_MASK_IN_COMMAND', { mark: REDACTED }));
}

/**
 * Refuses a call without an argument that its tool needs: the model hears of it at once, and nobody is asked
 * about a call that could only fail. Whether the values make sense, the tool says itself.
 */
function requireArguments(
  { parameters: { required, properties } }: AgentToolDefinition,
  args: Record<string, unknown>,
): void {
  const names = Array.isArray(required) ? required.map(String) : [];
  const schemas = isPlainRecord(properties) ? properties : {};
  const isMissing = (name: string) => {
    const schema = schemas[name];
    const isText = isPlainRecord(schema) && schema.type === 'string';
    return isText ? typeof args[name] !== 'string' : args[name] === undefined;
  };
  const missing = names.filter(isMissing);
  if (missing.length > 0) throw new Refusal(say('AGENT_ARGUMENTS_MISSING', { names: sayNames(missing) }));
}

/**
 * Refuses arguments that the tool doesn't know. If they were ignored, a misspelt name of a folder would have
 * the command run elsewhere than the model means, and than the person reads.
 */
function refuseUnknownArguments({ parameters }: AgentToolDefinition, args: Record<string, unknown>): void {
  const { targetRef: _, ...own } = args;
  const unknown = unknownNames(parameters, own);
  if (unknown.length > 0) throw new Refusal(say('AGENT_ARGUMENTS_UNKNOWN', { names: sayNames(unknown) }));
}

/** The names of unknown arguments with their places, such as `operations[0].regex`. */
function unknownNames(schema: unknown, value: unknown, place = ''): string[] {
  if (!isPlainRecord(schema)) return [];
  if (Array.isArray(value))
    return value.flatMap((one, at) => unknownNames(schema.items, one, `${place}[${at}]`));
  const { properties, additionalProperties } = schema;
  if (!isPlainRecord(value) || !isPlainRecord(properties)) return [];
  return Object.entries(value).flatMap(([name, part]) => {
    const own = place ? `${place}.${name}` : name;
    if (Object.hasOwn(properties, name)) return unknownNames(properties[name], part, own);
    return additionalProperties === false ? [own] : [];
  });
}

/** Finds the resource that a call acts on. The model must name it wherever there is a choice. */
function chooseTarget(
  tool: AgentTool,
  named: unknown,
  boundTargets: readonly AgentResourceRef[],
  boundResources: readonly BoundAgentResourceSnapshot[],
): AgentResourceRef {
  const possible = targetsOf(tool, boundTargets);
  if (named === undefined && possible.length > 1)
    throw new Refusal(
      `TARGET_REQUIRED: ${say('AGENT_TARGET_MISSING')} ${formatAgentBoundTargetContext(boundResources)}`,
    );
  const target =
    named === undefined ? (possible[0] ?? boundTargets[0]) : parseAgentResourceRef(named, 'targetRef');
  if (!target) throw new Refusal(say('AGENT_NO_TARGET_FOR_TOOL'));
  const key = agentResourceRefKey(target);
  if (!boundTargets.some((bound) => agentResourceRefKey(bound) === key))
    throw new Refusal(
      `${say('AGENT_TARGET_FOREIGN', { key })} ${formatAgentBoundTargetContext(boundResources)}`,
    );
  if (!tool.targetKinds?.includes(target.kind))
    throw new Refusal(say('AGENT_TARGET_KIND', { name: tool.definition.name, kind: target.kind }));
  assertCapable(
    tool,
    target,
    boundResources.find(({ ref }) => agentResourceRefKey(ref) === key),
  );
  return target;
}

function assertCapable(
  tool: AgentTool,
  target: AgentResourceRef,
  resource: BoundAgentResourceSnapshot | undefined,
): void {
  const { name } = tool.definition;
  const isLocal = target.kind === 'local';
  const isRetired =
    !isLocal && (isRetiredConnection(target.connectionId) || (resource && isRetiredResource(resource)));
  const isCapable =
    resource !== undefined &&
    (tool.capabilityMatch === 'across_bound_resources' ||
      hasAgentCapabilities(resource, tool.requiredCapabilities));
  if (isRetired || (isLocal && !isCapable)) throw contextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  if (!isCapable) throw new Refusal(say('AGENT_TARGET_INCAPABLE', { name }));
  if (!hasExecutorFor(tool, resource)) throw new Refusal(say('AGENT_TARGET_NO_WAY', { name }));
}

/**
 * Records and answers belong to a call by its id, but some services leave ids out, and some count from the start again
 * in each answer. Such a call gets a new one.
 */
export function withOwnCallIds(run: ActiveRun, answer: AgentModelResponse): AgentModelResponse {
  const used = new Set(
    run.checkpoint.messages.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)),
  );
  const isFree = (id: string) =>
    id !== '' && !used.has(id) && !run.dependencies.store.getToolCall(run.id, id);
  const ids = answer.toolCalls.map(({ id }) => {
    const own = isFree(id) ? id : `call_${newId()}`;
    used.add(own);
    return own;
  });
  if (answer.toolCalls.every(({ id }, at) => id === ids[at])) return answer;
  return {
    ...answer,
    toolCalls: answer.toolCalls.map((call, at) => ({ ...call, id: ids[at] ?? call.id })),
    providerState: renameCalls(
      answer.providerState,
      answer.toolCalls.map(({ id }) => id),
      ids,
    ),
  };
}
