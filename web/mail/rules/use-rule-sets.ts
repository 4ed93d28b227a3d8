/*
 * Holds the state of the rule dialog and runs its requests: loading the list, opening a set,
 * validating it, and saving, activating or deleting it. The open set lives in a form, so that
 * unsaved edits are noticed before it is left. Requests go through `run`, and a change also goes
 * through `attempt`, which keeps a request whose outcome is unknown. While one is pending, editing
 * is locked, and the user can retry that same request or reload.
 */
import { useLayoutEffect, useState } from 'react'
import type { RuleSetAction, RuleSetList, RuleSetResult } from '../../../shared/mail/mail-rules.ts'
import type { RuleMembers } from '../../api/mail-rules.ts'
import type { ApiError } from '../../api/request.ts'
import { isClientErrorExcept, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import {
  changedSet,
  newRuleSet,
  programOf,
  type RuleSetChange,
  type RuleSetEdit,
  ruleSetAction,
  ruleSetEditOf,
} from './rule-set-edit.ts'

export type RuleSetsModel = ReturnType<typeof useRuleSets>

const DONE_TEXTS: Record<RuleSetChange, string> = {
  create: 'Rule set saved, inactive. Activate it when you are ready.',
  update: 'Rule set saved.',
  activate: 'Rule set activated.',
  deactivate: 'Rule set deactivated. Incoming mail uses normal delivery.',
  delete: 'Rule set deleted.',
}
const NOT_LOADED = 'Mail rules could not load.'
const UNSAVED = { question: 'Discard your unsaved changes?', discard: 'Discard changes' }
const UNCONFIRMED = {
  question:
    'The last action is unconfirmed. Leaving this editor does not cancel a server change. Reload and inspect the rule sets before editing again.',
  discard: 'Discard changes',
}

/**
 * Returns `never`, so that `.catch(failToReopen)` leaves the result type of readSet unchanged.
 */
function failToReopen(): never {
  throw new Error('The change was confirmed, but the editor could not reload. Select the rule set again.')
}

const isRejected = isClientErrorExcept('RULE_SAVE_UNCERTAIN')
/** Errors that say nothing about an earlier attempt. */
const UNRELATED_CODES = ['INVALID_CSRF', 'RULES_CHANGED']

/**
 * On a first attempt, a rejection settles the outcome. On a repeated one, a 401, a 429 or a listed
 * code concerns only the retry: the earlier attempt may still have succeeded, so its outcome stays
 * unknown.
 */
function isOutcomeKnown(failure: ApiError, isRepeated: boolean): boolean {
  const { status, code } = failure
  const isUnrelated = status === 401 || status === 429 || UNRELATED_CODES.includes(code)
  return isRejected(failure, isRepeated) && !(isRepeated && isUnrelated)
}

/** The state of the rule dialog: the rule sets of an account, and the one that is being edited. */
export function useRuleSets(source: RuleMembers) {
  // Created once by the initializer function, so that a pending request survives renders.
  const [attempt] = useState(() => new UnconfirmedWrite<RuleSetAction, RuleSetResult>(isOutcomeKnown))
  const [list, setList] = useState<RuleSetList>()
  const form = useForm<{ set: RuleSetEdit | null }>({ set: null })
  const [status, setStatus] = useState('')
  const [question, setQuestion] = useState<RuleSetChange>()
  const [confirmed, setConfirmed] = useState(false)
  const { busy, error, run, setError } = useTask()
  const { set } = form.values
  const pending = attempt.request

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, before the dialog is painted
  useLayoutEffect(() => void run(async (signal) => setList(await source.load(signal)), NOT_LOADED), [])

  const setConfirmation = (kind?: RuleSetChange) => {
    setQuestion(kind)
    setConfirmed(false)
  }
  const show = (next: RuleSetEdit | null) => {
    form.reset({ set: next })
    setConfirmation()
  }
  // Also withdraws the question, so that a confirmation given for the old content doesn't count
  // for the new one.
  const edit = (changes: Partial<RuleSetEdit>) => {
    if (!set) return
    form.change({ set: { ...set, ...changes } })
    setStatus('')
    setConfirmation()
  }
  // The list and the script come from separate requests. If their revisions differ, something
  // changed in between and they don't belong together.
  const readSet = async (id: string, { revision }: RuleSetList, signal: AbortSignal) => {
    const script = await source.read(id, signal)
    if (script.revision !== revision) throw new Error('Rules changed while opening. Reload the list.')
    return ruleSetEditOf(script)
  }

  /** Rule sets can be saved even if others have been changed on another computer. */
  const latestRevision = async ({ id, revision }: RuleSetEdit, signal: AbortSignal) => {
    const latest = await source.load(signal)
    // Compares only the entry of this set. If just another set changed, the entries match and the
    // new revision is used. If this one changed, the old revision stays. A new set has no id, so
    // both entries are undefined and count as equal.
    const [before, now] = [list, latest].map((each) => each?.items.find((item) => item.id === id))
    return JSON.stringify(before) === JSON.stringify(now) ? latest.revision : revision
  }

  /** Closes the open rule set, unless a change is pending or the user wants to keep unsaved edits. */
  const leave = (proceed: () => void) => {
    if (busy) return
    const closeSet = () => {
      setStatus('')
      setError('')
      setConfirmation()
      proceed()
    }
    form.leave(closeSet, pending ? UNCONFIRMED : UNSAVED, form.changed || pending !== undefined)
  }
  const load = (id?: string) =>
    run(async (signal) => {
      const latestList = await source.load(signal)
      setList(latestList)
      const opened = id ? await readSet(id, latestList, signal) : null
      // Comes after both reads, so that a failed reload keeps the pending request and the open
      // set.
      attempt.forget()
      show(opened)
    }, NOT_LOADED)

  const save = async (kind: RuleSetChange) => {
    if (!set) return
    setStatus('')
    await run(async (signal) => {
      const isEdit = kind === 'create' || kind === 'update'
      const revision = isEdit && !pending ? await latestRevision(set, signal) : set.revision
      // A retry sends the pending request as it is. A newly built one would have another operation
      // id.
      const action = pending ?? ruleSetAction(kind, { ...set, revision }, confirmed)
      const changed = await attempt.send(action, source.save)
      setList(changed)
      // Closes the old version first, so that it doesn't stay open for editing if reading the new
      // one fails.
      show(null)
      setStatus(DONE_TEXTS[action.kind])
      const id = changedSet(action, changed.items)
      if (id) show(await readSet(id, changed, signal).catch(failToReopen))
    }, 'The result is unconfirmed. Retry this action.')
    if (attempt.request) setConfirmation()
  }

  return {
    list,
    set,
    form,
    status,
    busy,
    error,
    pending,
    question,
    confirmed,
    setConfirmed,
    setConfirmation,
    /** Nothing can be edited while a change is being saved or its outcome is unknown. */
    locked: busy || pending !== undefined,
    editable: set !== null && list?.writable === true && !set.reserved && (set.mode === 'visual' || list.advanced),
    edit,
    save,
    retry: () => pending && save(pending.kind),
    validate: (opensEditor = false) =>
      run(async () => {
        if (!set) return
        setStatus('')
        const { source: script, model } = await source.validate(programOf(set))
        // Has to come before the status is set, because `edit` clears it.
        if (opensEditor) edit({ mode: 'advanced', source: script, model })
        setStatus('Valid Sieve. Validation does not save or activate these rules.')
      }, 'Validation failed.'),
    leave,
    // `leave` calls `load` without an id, so reloading ends with no set open.
    reload: () => leave(load),
    open: (id: string) => leave(() => load(id)),
    create: () =>
      leave(() => {
        if (!list) return
        show(null)
        form.change({ set: newRuleSet(list) })
      }),
  }
}
