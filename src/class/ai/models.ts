/*
 * Keeps the saved models of the AI providers: lists, picks, adds, changes and deletes them, and
 * sets the default one. A change runs in a transaction that checks first, then writes the row, and
 * then queues the change for the cloud with the same transaction, so a refusal thrown on the way
 * leaves neither. What the catalogue knows of a model replaces what the caller says about its
 * abilities. With restore set, a change is neither queued nor checked for retirement. After a
 * change that may switch off or remove the default model, repairDefaultModel has to run;
 * updateModel and deleteModel leave that to their callers.
 */
import { eq } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { AiModelEntity, AiProviderEntity } from '../../entity/ai_provider';
import type {
  AiCapabilitySource,
  AiModelFields,
  AiModelPick,
  AiModelRecord,
  AiModelTemplate,
  AiProviderRow,
} from '../../types/ai_provider';
import { addQueue } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { parseReasoningEfforts } from './lists';
import { getModelRetirementMessage } from './retirement';
import {
  assertMutable,
  modelsOfProvider,
  nextModelSort,
  queueModel,
  queueProvider,
  readProvider,
  repairDefaultModel,
} from './saved_rows';
import { getModelTemplate } from './templates';
import { migrateLegacyProviders } from './upkeep';
import { AI_VENDORS } from './vendor_catalogue';

/**
 * Used where neither the catalogue nor the caller names an effort.
 */
const DEFAULT_EFFORTS = ['medium'];

/**
 * The provider is read first, so an unknown id is refused and doesn't look like a provider without
 * models.
 */
export function listModels(providerId: string): AiModelRecord[] {
  migrateLegacyProviders();
  const database = requireHandle('dataSource');
  return modelsOfProvider(database, readProvider(database, providerId).id);
}

/** Switches on exactly the picked models. The others stay saved, for whatever refers to them. */
export function selectModels(providerId: string, picks: AiModelPick[]): AiModelRecord[] {
  migrateLegacyProviders();
  return requireHandle('dataSource').transaction((tx) => {
    const provider = readProvider(tx, providerId);
    // The map is keyed by the trimmed id. A model picked twice stays where it first stood, with
    // the values of its last pick. Anything but an array counts as no picks, which switches all
    // the models off.
    const picked = new Map<string, AiModelPick>();
    for (const pick of Array.isArray(picks) ? picks : []) {
      const model = pick.model?.trim();
      if (model) picked.set(model, pick);
    }
    // All picks are checked before the first row is written.
    for (const model of picked.keys()) refuseRetired(provider, model);
    const saved = modelsOfProvider(tx, providerId);
    // Models that are off already are passed over, so they aren't queued again without a change.
    for (const model of saved) {
      if (model.enabled === 0 || picked.has(model.model)) continue;
      updateRow(tx, AiModelEntity, model.id, { enabled: 0 });
      queueModel(tx, model.id, model);
    }
    // The picks are saved one after the other, as each new model asks for the next free place and
    // has to see the one saved before it. Saved rows are matched by the exact id, so a variant of
    // a saved model becomes a row of its own.
    const ids = [...picked].map(([model, pick]) =>
      pickModel(
        tx,
        provider,
        { ...pick, model },
        saved.find((one) => one.model === model),
      ),
    );
    // This has to wait until all rows are saved, because the choice depends on which models are on
    // now.
    repairDefaultModel(tx, providerId);
    return ids.map((id) => readModel(tx, id));
  });
}

/**
 * Saves one picked model, as a new row or over the saved one, and returns its id. A saved model
 * keeps its id, remark and place.
 */
function pickModel(
  tx: Transaction,
  { id: providerId, vendor }: AiProviderRow,
  { model, name, capabilitySource, contextWindow, maxOutputTokens }: AiModelPick,
  saved: AiModelRecord | undefined,
): string {
  const template = getModelTemplate(vendor, model);
  // Counts only for a model without a template. Whatever else the pick claims as its source, it is
  // then stored as manual_unverified.
  const unverified = capabilitySource === 'remote_unverified' ? capabilitySource : 'manual_unverified';
  const id = saved?.id ?? newId();
  // The order of the spreads decides. The template's limits come first and the pick's own replace
  // them: kimi-k3 picked with a window of 32,000 is saved with 32,000, not 1,000,000. A limit of 0
  // or none adds nothing. A later pick without a limit goes back to the template's, as saved
  // values are used only for models without a template.
  saveRow(tx, AiModelEntity, {
    ...{ id, providerId, vendor, model },
    name: name?.trim() || saved?.name || template?.name || model,
    enabled: 1,
    remark: saved?.remark ?? '',
    sort: saved?.sort ?? nextModelSort(tx, providerId),
    ...capabilitiesOf(template, { ...saved, supportStream: 1 }),
    // The provider's own limits count: a gateway or a server of one's own may take less than the model could.
    ...(contextWindow && { contextWindow }),
    ...(maxOutputTokens && { maxOutputTokens }),
    reasoningEfforts: JSON.stringify(template?.reasoningEfforts ?? DEFAULT_EFFORTS),
    capabilitySource: template ? capabilitySource || saved?.capabilitySource || 'manual' : unverified,
  });
  // The earlier row goes along, if there is one: a known model is queued as an update, a new one
  // as an insert.
  queueModel(tx, id, saved);
  return id;
}

/**
 * What a model can do. What the program knows of it counts more than what anybody says. Every model is taken
 * to call tools, as others are of no use.
 */
function capabilitiesOf(template: AiModelTemplate | undefined, said: AiModelFields) {
  // One source is taken as a whole, never field by field. If there is a template, a said window of
  // 5 is ignored; without one, it is kept.
  const known = template ?? said;
  // The fallbacks replace only missing values, so a 0 that was given on purpose stays, such as a
  // defaultTopP of 0.
  return {
    contextWindow: known.contextWindow ?? 0,
    maxOutputTokens: known.maxOutputTokens ?? 0,
    supportStream: known.supportStream ?? 1,
    supportTools: 1,
    supportVision: known.supportVision ?? 0,
    supportJsonMode: known.supportJsonMode ?? 0,
    supportReasoning: 1,
    defaultTemperature: known.defaultTemperature ?? 0,
    defaultTopP: known.defaultTopP ?? 1,
  };
}

/**
 * Adds a model, or writes over the row that already has the given id.
 */
export function addModel(fields: AiModelFields, givenId?: string, restore = false): AiModelRecord {
  migrateLegacyProviders();
  return requireHandle('dataSource').transaction((tx) => {
    if (!fields.providerId) throw new Refusal(say('AI_PROVIDER_ID_MISSING'));
    const provider = readProvider(tx, fields.providerId);
    // A missing enabled is checked too, because the new row would be switched on.
    if (!restore && fields.enabled !== 0) refuseRetired(provider, fields.model);
    const id = givenId || newId();
    // A row that exists under this id keeps its place; otherwise the model goes to the end.
    const sort = findRow(tx, AiModelEntity, id)?.sort ?? nextModelSort(tx, provider.id);
    saveRow(tx, AiModelEntity, { ...fillModel(fields, provider, restore), id, sort });
    if (!restore) queueModel(tx, id);
    return readModel(tx, id);
  });
}

/** A retired model can't be switched on, but it can always be switched off. */
export function updateModel(id: string, fields: AiModelFields, restore = false): AiModelRecord {
  migrateLegacyProviders();
  return requireHandle('dataSource').transaction((tx) => {
    const saved = readModel(tx, id);
    // Without a provider in the fields the model stays where it is; with another one it moves
    // there and takes on that provider's vendor, unless a restored row names its own.
    const provider = readProvider(tx, fields.providerId || saved.providerId);
    // Leaving enabled out is checked as well, so changing a retired model takes an explicit 0.
    if (!restore && fields.enabled !== 0) refuseRetired(provider, fields.model);
    updateRow(tx, AiModelEntity, id, fillModel(fields, provider, restore, saved));
    if (!restore) queueModel(tx, id, saved);
    return readModel(tx, id);
  });
}

/**
 * Deletes the row without looking at the provider's default, which deleteModelOf mends afterwards.
 */
export function deleteModel(id: string, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    // Read only for its refusal: a model that is gone must not queue another deletion.
    readModel(tx, id);
    tx.delete(AiModelEntity).where(eq(AiModelEntity.id, id)).run();
    if (!restore) addQueue('ai_model', 'delete', { id }, tx);
  });
}

/** The row for a saved model. One from another device may arrive before its provider's new vendor does. */
function fillModel(fields: AiModelFields, provider: AiProviderRow, restore: boolean, saved?: AiModelRecord) {
  const { id: providerId } = provider;
  const vendor = (restore && fields.vendor) || provider.vendor;
  const { name, model } = fields;
  // The name is checked before the model id, so a caller that gives neither hears of the name
  // first.
  if (!AI_VENDORS.includes(vendor)) throw new Refusal(say('AI_PROVIDER_KIND_INVALID'));
  if (!name) throw new Refusal(say('AI_MODEL_NAME_MISSING'));
  if (!model) throw new Refusal(say('AI_MODEL_ID_MISSING'));
  const template = getModelTemplate(vendor, model);
  // Without a template the efforts may come as a list, as JSON or between commas: "low, high"
  // gives ["low", "high"].
  const efforts = template?.reasoningEfforts ?? parseReasoningEfforts(fields.reasoningEfforts);
  const capabilitySource: AiCapabilitySource = template
    ? fields.capabilitySource || 'manual'
    : 'manual_unverified';
  // An enabled that is left out keeps the saved state, and a new model is on. The efforts are
  // stored as JSON text, and an empty list becomes ["medium"], so the row always names at least
  // one.
  return {
    ...{ providerId, vendor, name, model, capabilitySource },
    enabled: fields.enabled ?? saved?.enabled ?? 1,
    remark: fields.remark ?? '',
    ...capabilitiesOf(template, fields),
    reasoningEfforts: JSON.stringify(efforts.length > 0 ? efforts : DEFAULT_EFFORTS),
  };
}

/**
 * Serves both as the check that a model exists and, after a write, to return the row as it was
 * stored.
 */
function readModel(tx: Transaction, id: string): AiModelRecord {
  const model = findRow(tx, AiModelEntity, id);
  if (!model) throw new Refusal(say('AI_MODEL_GONE'));
  return model;
}

/**
 * The id may be missing here, since this runs before fillModel has checked the fields. It then
 * counts as empty, and fillModel gives the refusal that fits.
 */
function refuseRetired(provider: AiProviderRow, model = ''): void {
  const message = getModelRetirementMessage(provider, model);
  if (message) throw new Refusal(message);
}

/**
 * A missing model has no providerId and so fails the same comparison as a model of another
 * provider. The caller gets one message for both.
 */
function requireModelOf(tx: Transaction, providerId: string, modelId: string): AiModelRecord {
  const model = findRow(tx, AiModelEntity, modelId);
  if (model?.providerId !== providerId) throw new Refusal(say('AI_MODEL_NOT_OFFERED'));
  return model;
}

/** Changes one of a provider's models. If it can't stay the default one, another takes its place. */
export function updateModelOf(providerId: string, modelId: string, fields: AiModelFields): AiModelRecord {
  return requireHandle('dataSource').transaction((tx) => {
    requireModelOf(tx, providerId, modelId);
    // The providerId comes after the fields, so these can't move the model to another provider.
    const model = updateModel(modelId, { ...fields, providerId });
    repairDefaultModel(tx, providerId);
    return model;
  });
}

/**
 * The repair follows the deletion, so that the default can't go on naming a row that no longer
 * exists.
 */
export function deleteModelOf(providerId: string, modelId: string): void {
  requireHandle('dataSource').transaction((tx) => {
    requireModelOf(tx, providerId, modelId);
    deleteModel(modelId);
    repairDefaultModel(tx, providerId);
  });
}

/** Sets the model that the agent begins with. The agent calls tools, so the model has to. */
export function setDefaultModel(providerId: string, modelId: string): AiModelRecord {
  migrateLegacyProviders();
  return requireHandle('dataSource').transaction((tx) => {
    const provider = readProvider(tx, providerId);
    assertMutable(provider, say('AI_ACTION_DEFAULT_MODEL'));
    const model = requireModelOf(tx, providerId, modelId);
    // These checks are made against the saved row. One that was restored may be on although its
    // model is retired, which is why retirement is checked here again.
    if (model.enabled !== 1) throw new Refusal(say('AI_DEFAULT_MODEL_DISABLED'));
    if (model.supportTools === 0) throw new Refusal(say('AI_DEFAULT_MODEL_NO_TOOLS'));
    refuseRetired(provider, model.model);
    // Only the provider's row changes, so the provider is queued and not the model.
    updateRow(tx, AiProviderEntity, providerId, { defaultModelId: modelId });
    queueProvider(tx, providerId, provider);
    return model;
  });
}
