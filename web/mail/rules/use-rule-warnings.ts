/*
 * Keeps a notice up to date for the accounts whose mail rules do not work as expected. One effect
 * owns the polling, the abort signal and the map of standing notices, and starts afresh when the
 * source, the workspace, the settings opener or the reload count changes. A check asks the
 * account, removes its old notice and, unless the user has dismissed this warning, shows a new
 * one. Its button resaves or activates the rules through the workspace, and activation first makes
 * sure that the warning still holds.
 */
import { useEffect } from 'react'
import type { RuleWarning } from '../../../shared/mail/mail-rules.ts'
import type { RuleMembers } from '../../api/mail-rules.ts'
import type { LiveSource } from '../../api/source.ts'
import { readStoredList, writeStored } from '../../lib/browser-storage.ts'
import { pollWhileVisible } from '../../lib/poll-while-visible.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { useStore } from '../../lib/use-store.ts'
import { type OpenSettings, useOpenSettings } from '../../ui/open-settings.ts'
import { accountSources } from '../../workspace/account.ts'
import { FixableError, type Warning } from '../../workspace/notices.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import type { Workspace } from '../../workspace/workspace.ts'

const HOUR = 3_600_000
/**
 * use-rule-trouble.ts stores under the same key and in the same form, so a dismissal noted by one
 * counts for the other. With another key here, earlier dismissals would no longer be found.
 */
const DISMISSED_KEY = 'tavro.refused-rule-advice.v1'
const MAX_DISMISSED = 50

/** Regularly checks whether the mail rules work as the user expects. If they don't, a notice offers to fix them. */
export function useRuleWarnings(): void {
  const source = useSource()
  const workspace = useWorkspace()
  const openSettings = useOpenSettings()
  // Only a trigger: the count is not used inside the effect, but a new value runs the cleanup and
  // then a first check again.
  const reloads = useStore(workspace.account, (account) => account.reloadCount)
  // biome-ignore lint/correctness/useExhaustiveDependencies: also checks after a refresh, which follows a change of the rules
  useEffect(() => {
    const controller = new AbortController()
    const warnings = new Map<LiveSource, Warning>()
    const check = async (account: LiveSource) => {
      const ruleWarning = await account.rules?.warning(controller.signal)
      const oldWarning = warnings.get(account)
      // After an abort the cleanup has already emptied the screen of these notices, and one added
      // now would stay behind.
      if (controller.signal.aborted) return
      if (oldWarning) workspace.notices.dismiss(oldWarning)
      warnings.delete(account)
      // Stands after the old notice was removed, so a warning that is gone or was dismissed
      // meanwhile leaves nothing on screen. Without openSettings no warning is shown, since its
      // buttons may need it.
      if (!ruleWarning || isDismissed(account, ruleWarning) || !openSettings) return
      const warning = warningFor(workspace, account, ruleWarning, openSettings)
      warnings.set(account, warning)
      workspace.notices.warn(warning)
    }
    const checkAll = () => {
      // The checks do not wait for one another. A failed one is dropped silently and tried again
      // with the next poll, and the account keeps the notice it had.
      for (const account of accountSources(source)) check(account).catch(() => {})
    }
    checkAll()
    const stopPolling = pollWhileVisible({ ...workspace.environment, onReturn: () => () => {} }, HOUR, checkAll)
    return () => {
      stopPolling()
      // A check that is still waiting sees the abort after its await and returns before it changes
      // the map.
      controller.abort()
      for (const warning of warnings.values()) workspace.notices.dismiss(warning)
    }
  }, [source, workspace, openSettings, reloads])
}

function warningFor(
  workspace: Workspace,
  account: LiveSource,
  ruleWarning: RuleWarning,
  openSettings: OpenSettings,
): Warning {
  const { id, name } = ruleWarning
  // Callers pass only an account whose rules have just returned a warning, so rules is present.
  const rules = account.rules!
  // Names the account only if there are several, as in " (Work)", because the text is otherwise
  // clear.
  const where = accountSources(workspace.account.state.source).length > 1 ? ` (${account.accountName})` : ''
  const editRules = { label: 'Edit rules', run: () => openSettings('rules') }
  const ignore = () => dismiss(account, ruleWarning)
  // Returns the function that a notice runs on a click. An error from the change becomes a
  // FixableError that offers "Edit rules", and the success message is then skipped.
  const fix = (change: () => Promise<unknown>, done: string) => () => {
    const work = () =>
      change().catch((error) => {
        throw new FixableError(error, editRules)
      })
    workspace
      .change('rules', work)
      .then(() => workspace.notices.notify(done))
      .catch(() => {})
  }
  // Has no ignore, unlike the two paused cases below, so these rules are reported until they are
  // resaved.
  if (ruleWarning.kind === 'outdated')
    return {
      text: `The rules “${name}” were saved by an earlier version of Tavro and may file or discard the wrong messages${where}.`,
      label: 'Update rules',
      run: fix(() => resave(rules, ruleWarning.id), 'Your mail rules are up to date.'),
    }
  // No rules are named here, so none can be activated with one click and the user chooses them in
  // the settings.
  if (!id)
    return { text: `Your automatic reply has ended, but your mail rules are still off${where}.`, ...editRules, ignore }
  return {
    text: `Your mail rules “${name}” have been off since your automatic reply${where}.`,
    label: 'Activate again',
    run: fix(() => activate(rules, id), 'Your mail rules are active again.'),
    ignore,
  }
}

async function resave(rules: RuleMembers, id: string): Promise<void> {
  // The content stays the same and is only saved again under its id, with the revision that
  // belongs to the model just read.
  const { name, model, revision } = await rules.read(id)
  if (model) await rules.save({ operationId: randomUuid(), revision, confirm: true, kind: 'update', id, name, model })
}

async function activate(rules: RuleMembers, id: string): Promise<void> {
  // The revision is loaded before the check below. A change made in between therefore cannot slip
  // a newer revision into the save.
  const { revision, items } = await rules.load()
  // The warning may be an hour old. Only one script can be active, so this would turn off a new automatic reply.
  const isActive = items.some((item) => item.id === id && item.isActive)
  // Rules that are off are activated only if a fresh warning still names them. For id "a", a
  // warning about "b" and no warning at all both end in the error, which reaches the user with the
  // "Edit rules" button. If "a" is active already, the second request is spared.
  if (!isActive && (await rules.warning())?.id !== id)
    throw new Error('Your automatic reply or your mail rules were changed on another device.')
  await rules.save({ operationId: randomUuid(), revision, confirm: true, kind: 'activate', id })
}

/**
 * Uses the start of the pause rather than the id, so that the next pause of the same rules warns
 * again.
 */
function dismissalKey({ draftScope }: LiveSource, ruleWarning: RuleWarning): string {
  return JSON.stringify([draftScope, ruleWarning.kind === 'paused' ? ruleWarning.since : ruleWarning.id])
}

function isDismissed(account: LiveSource, ruleWarning: RuleWarning): boolean {
  return readStoredList(DISMISSED_KEY).includes(dismissalKey(account, ruleWarning))
}

/** Remembers that the user has dismissed the warning. */
function dismiss(account: LiveSource, ruleWarning: RuleWarning): void {
  // Adds at the end and cuts at the front: with 50 entries stored, the new one makes 51 and the
  // oldest is forgotten.
  const dismissed = [...readStoredList(DISMISSED_KEY), dismissalKey(account, ruleWarning)]
  writeStored(DISMISSED_KEY, JSON.stringify(dismissed.slice(-MAX_DISMISSED)))
}
