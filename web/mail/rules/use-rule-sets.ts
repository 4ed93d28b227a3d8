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

const DONE: Record<RuleSetChange, string> = {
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

function notReopened(): never {
  throw new Error('The change was confirmed, but the editor could not reload. Select the rule set again.')
}

const isKnown = isClientErrorExcept('RULE_SAVE_UNCERTAIN')
/** These say nothing of the attempt before. */
const UNRELATED = ['INVALID_CSRF', 'RULES_CHANGED']

function settles(failure: ApiError, again: boolean): boolean {
  const { status, code } = failure
  const isUnrelated = status === 401 || status === 429 || UNRELATED.includes(code)
  return isKnown(failure, again) && !(again && isUnrelated)
}

/** The rule sets of an account while their dialog is open, and the one that is being edited. */
export function useRuleSets(source: RuleMembers) {
  const [write] = useState(() => new UnconfirmedWrite<RuleSetAction, RuleSetResult>(settles))
  const [list, setList] = useState<RuleSetList>()
  const form = useForm<{ set: RuleSetEdit | null }>({ set: null })
  const [status, setStatus] = useState('')
  const [asked, setAsked] = useState<RuleSetChange>()
  const [confirmed, setConfirmed] = useState(false)
  const { busy, error, run, setError } = useTask()
  const { set } = form.values
  const pending = write.request

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, before the dialog is painted
  useLayoutEffect(() => void run(async (signal) => setList(await source.load(signal)), NOT_LOADED), [])

  const ask = (kind?: RuleSetChange) => {
    setAsked(kind)
    setConfirmed(false)
  }
  const show = (next: RuleSetEdit | null) => {
    form.reset({ set: next })
    ask()
  }
  const edit = (changes: Partial<RuleSetEdit>) => {
    if (!set) return
    form.change({ set: { ...set, ...changes } })
    setStatus('')
    ask()
  }
  const read = async (id: string, { revision }: RuleSetList, signal: AbortSignal) => {
    const script = await source.read(id, signal)
    if (script.revision !== revision) throw new Error('Rules changed while opening. Reload the list.')
    return ruleSetEditOf(script)
  }

  /** Leaves the open rule set, unless an answer is still to come or something would be lost. */
  const leave = (go: () => void) => {
    if (busy) return
    const anew = () => {
      setStatus('')
      setError('')
      ask()
      go()
    }
    form.leave(anew, pending ? UNCONFIRMED : UNSAVED, form.changed || pending !== undefined)
  }
  const load = (id?: string) =>
    run(async (signal) => {
      const fresh = await source.load(signal)
      setList(fresh)
      const opened = id ? await read(id, fresh, signal) : null
      write.forget()
      show(opened)
    }, NOT_LOADED)

  const save = async (kind: RuleSetChange) => {
    if (!set) return
    setStatus('')
    await run(async (signal) => {
      const action = pending ?? ruleSetAction(kind, set, confirmed)
      const changed = await write.send(action, source.save)
      setList(changed)
      show(null)
      setStatus(DONE[action.kind])
      const id = changedSet(action, changed.items)
      if (id) show(await read(id, changed, signal).catch(notReopened))
    }, 'The result is unconfirmed. Retry this action.')
    if (write.request) ask()
  }

  return {
    list,
    set,
    form,
    status,
    busy,
    error,
    pending,
    asked,
    confirmed,
    setConfirmed,
    ask,
    /** Nothing can be changed while an answer is awaited, or was lost. */
    locked: busy || pending !== undefined,
    editable: set !== null && list?.writable === true && !set.reserved && (set.mode === 'visual' || list.advanced),
    edit,
    save,
    retry: () => pending && save(pending.kind),
    validate: (andEdit = false) =>
      run(async () => {
        if (!set) return
        setStatus('')
        const { source: script, model } = await source.validate(programOf(set))
        if (andEdit) edit({ mode: 'advanced', source: script, model })
        setStatus('Valid Sieve. Validation does not save or activate these rules.')
      }, 'Validation failed.'),
    leave,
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
