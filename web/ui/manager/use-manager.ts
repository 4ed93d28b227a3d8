import { useEffect, useEffectEvent, useState } from 'react'
import { type FormState, useForm } from '../use-form.ts'
import { useLatestRequest } from '../use-latest-request.ts'
import { useTask } from '../use-task.ts'

/** Something that users make, name and delete themselves: a calendar, an address book, a folder. */
export interface ManagedItem {
  id: string
  name: string
  isDefault?: boolean
  myRights: { mayDelete: boolean }
}

interface ManagedList<Item> {
  state: string
  mayCreate: boolean
  items: Item[]
}

/** `state` and `expectedName` are as the user was shown them. */
export type ManagedChange<Fields> =
  | { kind: 'create'; state: string; fields: Fields }
  | { kind: 'update'; state: string; id: string; expectedName: string; fields: Fields }
  | { kind: 'default' | 'delete'; state: string; id: string; expectedName: string }

/** How the dialog speaks of what it manages. */
export interface ManagerWords {
  /** "Address book". */
  label: string
  /** On buttons: "book". */
  short: string
  /** The first choice: to make another one, or where that is not allowed, to choose one. */
  create: string
  choose: string
  save: string
  saving: string
  /** Why nothing else can be chosen while something is changed. */
  unsaved?: string
  discard: string
  /** Absent where so little is typed that closing may drop it. */
  discardQuestion?: string
  reload: string
  /** The button says already what it costs. */
  reloadsAtOnce?: true
  notSaved: string
  /** Absent where none is the default. */
  default?: { is: string; other: string; make: string }
  onlyEmpty: string
  delete: { question(name: string): string; confirm: string }
}

interface ManagerOptions<Item, Fields> {
  words: ManagerWords
  /** What the fields show of one, or begin a new one with. */
  toForm(item?: Item): Fields
  read(signal?: AbortSignal): Promise<ManagedList<Item>>
  write(change: ManagedChange<Fields>): Promise<{ id: string }>
  onChanged(id: string, deleted: boolean): void
  /** Others who show the list read it again, too. */
  onRefresh?(): void
}

export interface Manager<Item, Fields> {
  words: ManagerWords
  /** Absent until it is read. */
  list?: ManagedList<Item>
  /** The chosen one; absent for a new one. */
  item?: Item
  form: FormState<Fields>
  /** There is something to name. */
  canEdit: boolean
  busy: boolean
  saving: boolean
  error: string
  /** What was done last. */
  doneMessage: string
  choose(id: string): void
  save(): Promise<void>
  send(kind: 'default' | 'delete'): Promise<void>
  /** Reads the list again; what is chosen and typed stays. */
  refresh(): void
}

/** A list whose things are changed one after the other, each change made on the list as the user sees it. */
export function useManager<Item extends ManagedItem, Fields extends object>(
  options: ManagerOptions<Item, Fields>,
): Manager<Item, Fields> {
  const { words, toForm, read, write, onChanged, onRefresh } = options
  const reading = useLatestRequest<ManagedList<Item>>(`${words.label}s could not load.`)
  const { data: list, run: load } = reading
  const [chosenId, setChosenId] = useState('')
  const form = useForm(() => toForm())
  const { busy: saving, error, run, setError } = useTask()
  const [done, setDone] = useState('')
  const readLatest = useEffectEvent(read)
  useEffect(() => {
    load((signal) => readLatest(signal))
  }, [load])

  const item = list?.items.find(({ id }) => id === chosenId)
  const choose = (id: string, among = list) => {
    const chosen = among?.items.find((one) => one.id === id)
    setChosenId(chosen?.id ?? '')
    form.reset(toForm(chosen))
    setError('')
    setDone('')
  }
  const send = async (change: ManagedChange<Fields>) => {
    setDone('')
    const succeeded = await run(async () => {
      const { id } = await write(change)
      onChanged(id, change.kind === 'delete')
      const next = await read()
      await load(async () => next)
      choose(id, next)
    }, words.notSaved)
    if (succeeded) setDone(doneText(words, change.kind))
  }
  const target = () => ({ state: list!.state, id: item!.id, expectedName: item!.name })
  return {
    words,
    list,
    item,
    form,
    canEdit: item !== undefined || list?.mayCreate === true,
    busy: saving || reading.busy,
    saving,
    error: error || reading.error,
    doneMessage: done,
    choose: (id) => choose(id),
    save: () => {
      const fields = form.values
      return send(item ? { kind: 'update', ...target(), fields } : { kind: 'create', state: list!.state, fields })
    },
    send: (kind) => send({ kind, ...target() }),
    refresh: () => {
      onRefresh?.()
      load(read)
    },
  }
}

function doneText({ label }: ManagerWords, kind: ManagedChange<unknown>['kind']): string {
  if (kind === 'delete') return `Empty ${label.toLowerCase()} deleted.`
  return kind === 'default' ? `Default ${label.toLowerCase()} updated.` : `${label} saved.`
}
