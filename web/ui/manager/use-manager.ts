import { useEffect, useEffectEvent, useState } from 'react'
import { type FormState, useForm } from '../use-form.ts'
import { useLatestRequest } from '../use-latest-request.ts'
import { useTask } from '../use-task.ts'

/** An item that users create, rename and delete: a calendar, an address book or a folder. */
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

/** `state` and `expectedName` are the values that the user has seen. */
export type ManagedChange<Fields> =
  | { kind: 'create'; state: string; fields: Fields }
  | { kind: 'update'; state: string; id: string; expectedName: string; fields: Fields }
  | { kind: 'default' | 'delete'; state: string; id: string; expectedName: string }

/** The texts of the dialog. */
export interface ManagerTexts {
  /** The name of an item: "Address book". */
  label: string
  /** Its short name on buttons: "book". */
  short: string
  /** The first option: `create` for a new item, or `choose` if creating items isn't allowed. */
  create: string
  choose: string
  save: string
  saving: string
  /** Explains why no other item can be selected while there are unsaved changes. */
  unsaved?: string
  discard: string
  /** Undefined if closing may discard the changes without asking, because there is little to enter. */
  discardQuestion?: string
  reload: string
  /** Whether reloading needs no confirmation, because the button's label already mentions the loss. */
  reloadsImmediately?: true
  notSaved: string
  /** Undefined if there is no default item. */
  default?: { defaultNote: string; hint: string; buttonLabel: string }
  onlyEmpty: string
  delete: { question(name: string): string; confirm: string }
}

interface ManagerOptions<Item, Fields> {
  texts: ManagerTexts
  /** Returns the form values of an item, or of a new one. */
  toForm(item?: Item): Fields
  read(signal?: AbortSignal): Promise<ManagedList<Item>>
  write(change: ManagedChange<Fields>): Promise<{ id: string }>
  onChanged(id: string, deleted: boolean): void
  /** Called when the user reloads the list, so that others reload it as well. */
  onRefresh?(): void
}

export interface Manager<Item, Fields> {
  texts: ManagerTexts
  /** Undefined until it is loaded. */
  list?: ManagedList<Item>
  /** The selected item. Undefined when creating one. */
  item?: Item
  form: FormState<Fields>
  /** Whether the form can be edited. */
  canEdit: boolean
  busy: boolean
  saving: boolean
  error: string
  /** The text about the last successful change. */
  doneMessage: string
  choose(id: string): void
  save(): Promise<void>
  send(kind: 'default' | 'delete'): Promise<void>
  /** Loads the list again and keeps the selection and the form. */
  refresh(): void
}

/** Manages a list of items. Changes are made one at a time and refer to the list as the user has seen it. */
export function useManager<Item extends ManagedItem, Fields extends object>(
  options: ManagerOptions<Item, Fields>,
): Manager<Item, Fields> {
  const { texts, toForm, read, write, onChanged, onRefresh } = options
  const reading = useLatestRequest<ManagedList<Item>>(`${texts.label}s could not load.`)
  const { data: list, run: load } = reading
  const [selectedId, setSelectedId] = useState('')
  const form = useForm(() => toForm())
  const { busy: saving, error, run, setError } = useTask()
  const [doneMessage, setDoneMessage] = useState('')
  const readLatest = useEffectEvent(read)
  useEffect(() => {
    load((signal) => readLatest(signal))
  }, [load])

  const item = list?.items.find(({ id }) => id === selectedId)
  const choose = (id: string, currentList = list) => {
    const item = currentList?.items.find((one) => one.id === id)
    setSelectedId(item?.id ?? '')
    form.reset(toForm(item))
    setError('')
    setDoneMessage('')
  }
  const send = async (change: ManagedChange<Fields>) => {
    setDoneMessage('')
    const succeeded = await run(async () => {
      const { id } = await write(change)
      onChanged(id, change.kind === 'delete')
      const next = await read()
      await load(async () => next)
      choose(id, next)
    }, texts.notSaved)
    if (succeeded) setDoneMessage(doneText(texts, change.kind))
  }
  const target = () => ({ state: list!.state, id: item!.id, expectedName: item!.name })
  return {
    texts,
    list,
    item,
    form,
    canEdit: item !== undefined || list?.mayCreate === true,
    busy: saving || reading.busy,
    saving,
    error: error || reading.error,
    doneMessage,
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

function doneText({ label }: ManagerTexts, kind: ManagedChange<unknown>['kind']): string {
  if (kind === 'delete') return `Empty ${label.toLowerCase()} deleted.`
  return kind === 'default' ? `Default ${label.toLowerCase()} updated.` : `${label} saved.`
}
