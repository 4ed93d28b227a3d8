/*
 * Asks the mail accounts whether their rules are in trouble and turns an answer into a notice with
 * a button that mends it. The effect looks once when it starts and then hands the same look to a
 * poll with an interval of one hour. A map holds the notice that stands for an account, so a later
 * answer replaces it and the cleanup can remove it. The button runs a change through the
 * workspace, which first reads the current revision and then saves. Refusals lie in browser
 * storage and are looked up before a notice is shown.
 */
import { useEffect } from 'react'
import type { RuleTrouble } from '../../../shared/mail/mail-rules.ts'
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
const REFUSED = 'tavro.refused-rule-advice.v1'
/**
 * Past this number the oldest refusals go first: a 51st entry pushes out the first one, whose
 * notice may then appear again.
 */
const MOST_REFUSED = 50

/** Looks now and then whether the rules filter mail as the user believes, and offers to mend it where notices stand. */
export function useRuleTrouble(): void {
  const source = useSource()
  const workspace = useWorkspace()
  const openSettings = useOpenSettings()
  // The effect never reads this number. It is a dependency, so a changed count ends the running
  // poll and looks again at once.
  const reloads = useStore(workspace.account, (account) => account.reloadCount)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the user refreshes mail, or has just changed rules
  useEffect(() => {
    const stop = new AbortController()
    const shown = new Map<LiveSource, Warning>()
    const look = async (account: LiveSource) => {
      const trouble = await account.rules?.trouble(stop.signal)
      const before = shown.get(account)
      // This must come after the await and before notices are touched. The cleanup has already
      // gone through the map by then, so a late answer would put up a notice that no cleanup
      // removes.
      if (stop.signal.aborted) return
      // The old notice goes even if there is no new trouble, so one that has been dealt with
      // disappears at the next look.
      if (before) workspace.notices.dismiss(before)
      shown.delete(account)
      // An account without rules gives undefined and ends here like one without trouble.
      if (!trouble || isRefused(account, trouble) || !openSettings) return
      const advice = adviceOn(workspace, account, trouble, openSettings)
      shown.set(account, advice)
      workspace.notices.warn(advice)
    }
    const lookAtAll = () => {
      // The accounts are asked side by side. If one fails, the others go on, and its earlier
      // notice stays, because the error is thrown before anything is dismissed.
      for (const account of accountSources(source)) look(account).catch(() => {})
    }
    lookAtAll()
    // The empty onReturn stands after the spread, so it wins over one in the environment and
    // ignores whatever is registered with it.
    const end = pollWhileVisible({ ...workspace.environment, onReturn: () => () => {} }, HOUR, lookAtAll)
    return () => {
      end()
      stop.abort()
      for (const advice of shown.values()) workspace.notices.dismiss(advice)
    }
  }, [source, workspace, openSettings, reloads])
}

function adviceOn(
  workspace: Workspace,
  account: LiveSource,
  trouble: RuleTrouble,
  openSettings: OpenSettings,
): Warning {
  const { id, name } = trouble
  // Trouble can only have come from an account that has rules, so adviceOn must not be called for
  // another one.
  const rules = account.rules!
  const where = accountSources(workspace.account.state.source).length > 1 ? ` (${account.accountName})` : ''
  const choose = { label: 'Edit rules', run: () => openSettings('rules') }
  const ignore = () => noteRefusal(account, trouble)
  // Builds the click handler of a notice. A failed change is wrapped so that its error carries the
  // "Edit rules" button, and the message in done appears only after success. The last catch merely
  // keeps the rejection from going unhandled.
  const mend = (change: () => Promise<unknown>, done: string) => () => {
    const work = () =>
      change().catch((error) => {
        throw new FixableError(error, choose)
      })
    workspace
      .change('rules', work)
      .then(() => workspace.notices.notify(done))
      .catch(() => {})
  }
  // This kind gets no ignore, so it comes back with the next look as long as the trouble lasts.
  if (trouble.kind === 'outdated')
    return {
      text: `The rules “${name}” are from an earlier Tavro, and may file or discard other mail than they say${where}.`,
      label: 'Bring them up to date',
      run: mend(() => saveAnew(rules, trouble.id), 'Your mail rules are up to date.'),
    }
  // Without an id there is nothing to activate, so the button leads to the settings instead.
  if (!id)
    return { text: `Your automatic reply has ended, but your mail rules are still off${where}.`, ...choose, ignore }
  return {
    text: `Your mail rules “${name}” are still off since your automatic reply${where}.`,
    label: 'Activate them again',
    run: mend(() => activate(rules, id), 'Your mail rules are active again.'),
    ignore,
  }
}

async function saveAnew(rules: RuleMembers, id: string): Promise<void> {
  // Reads the rules at the click, because the notice may be old: the save then carries the present
  // revision, name and model.
  const { name, model, revision } = await rules.read(id)
  if (model) await rules.save({ operationId: randomUuid(), revision, confirm: true, kind: 'update', id, name, model })
}

async function activate(rules: RuleMembers, id: string): Promise<void> {
  const { revision } = await rules.load()
  await rules.save({ operationId: randomUuid(), revision, confirm: true, kind: 'activate', id })
}

/**
 * A pause is known by its start, so refusing one does not silence a later one. Other trouble is
 * known by the id of the rules. Scope "a" and id "r1" give ["a","r1"], and the JSON form keeps the
 * two parts apart.
 */
function refusalOf({ draftScope }: LiveSource, trouble: RuleTrouble): string {
  return JSON.stringify([draftScope, trouble.kind === 'paused' ? trouble.since : trouble.id])
}

function isRefused(account: LiveSource, trouble: RuleTrouble): boolean {
  return readStoredList(REFUSED).includes(refusalOf(account, trouble))
}

/** Whoever wants it so is not asked at every start. */
function noteRefusal(account: LiveSource, trouble: RuleTrouble): void {
  const refused = [...readStoredList(REFUSED), refusalOf(account, trouble)]
  writeStored(REFUSED, JSON.stringify(refused.slice(-MOST_REFUSED)))
}
