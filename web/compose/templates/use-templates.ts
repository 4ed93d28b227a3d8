import { useEffect, useState } from 'react'
import type {
  MailTemplate,
  MailTemplateAction,
  MailTemplateResult,
  TemplateContent,
} from '../../../shared/mail/templates.ts'
import type { TemplateMembers } from '../../api/source.ts'
import { UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { readTextFile } from '../../lib/read-text-file.ts'
import { downloadBlob } from '../../lib/start-download.ts'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { sanitizeComposerHtml } from '../composer-html.ts'
import { type FieldValues, templateFields } from './template-fields.ts'
import {
  MAX_TEMPLATE_FILE_BYTES,
  parseTemplateFile,
  serializeTemplates,
  TEMPLATE_FILE_TOO_LARGE,
  type TemplateImportRow,
} from './template-file.ts'
import type { TemplateView } from './template-list.ts'

export type TemplatesStep =
  | { kind: 'list' }
  /** `template` is undefined while creating one. */
  | { kind: 'edit'; id: string; template?: MailTemplate }
  /** `values` are those that the user has typed for fields that can't be filled in automatically. */
  | { kind: 'fill'; template: MailTemplate; values: FieldValues }
  | { kind: 'import'; name: string; rows: TemplateImportRow[]; selectedIds: ReadonlySet<string> }

interface TemplateFilter {
  search: string
  /** Empty for all categories. */
  category: string
  view: TemplateView
}

export type TemplatesModel = ReturnType<typeof useTemplates>

const LIST: TemplatesStep = { kind: 'list' }
const NO_FILTER: TemplateFilter = { search: '', category: '', view: 'all' }
const EMPTY: TemplateContent = { title: '', category: '', subject: '', body: '', html: undefined, favorite: false }
/** Errors after which it is unknown whether the change was saved. */
const UNCERTAIN_CODES = ['', 'CONNECTION_FAILED', 'REQUEST_FAILED']
const UNSAVED = { question: 'Discard these unsaved template edits?', discard: 'Discard edits' }

/** The state of the template dialog, and everything that can be done in it. */
export function useTemplates(source: TemplateMembers) {
  const [attempt] = useState(
    () => new UnconfirmedWrite<MailTemplateAction, MailTemplateResult>(({ code }) => !UNCERTAIN_CODES.includes(code)),
  )
  const [items, setItems] = useState<MailTemplate[]>([])
  const [step, setStep] = useState<TemplatesStep>(LIST)
  const [filter, setFilter] = useState(NO_FILTER)
  const [status, setStatus] = useState('')
  const form = useForm<TemplateContent>(EMPTY)
  const { busy, error, run, setError } = useTask()
  const pending = attempt.request

  const load = (signal?: AbortSignal) =>
    run(async (stop) => {
      const response = await source.list(signal ?? stop)
      setItems(response.items)
      if (step.kind !== 'edit') return
      const template = response.items.find(({ id }) => id === step.id)
      if (template) edit(template)
      else setStep(LIST)
    }, 'Templates could not load.')
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once for each account
  useEffect(() => {
    // Signing in again creates a new source for the same account. Unsaved edits are kept.
    if (!form.changed) load()
  }, [source])

  const edit = (template?: MailTemplate, content = template ? contentOf(template) : EMPTY) => {
    setError('')
    setStatus('')
    form.reset(content)
    setStep({ kind: 'edit', id: template?.id ?? randomUuid(), template })
  }

  const send = (action: MailTemplateAction) =>
    run(async () => {
      const request = pending ?? action
      const response = await attempt.send(request, async (request) => {
        const result = await source.act(request)
        const saved = request.kind !== 'save' || result.items.some(({ id }) => id === request.id)
        if (!saved) throw new Error('The saved template could not be confirmed.')
        return result
      })
      setItems(response.items)
      if (request.kind === 'save') {
        edit(response.items.find(({ id }) => id === request.id))
        return setStatus('Template saved.')
      }
      if (request.kind === 'delete') setStatus('Template deleted.')
      if (request.kind === 'import') {
        setFilter(NO_FILTER)
        setStatus(`${response.added ?? 0} templates added; ${response.skipped ?? 0} already present.`)
      }
      setStep(LIST)
    }, 'The template could not save. Your edits are kept here.')

  return {
    items,
    step,
    filter,
    setFilter,
    status,
    form,
    busy,
    error,
    pending,
    /** Nothing can be edited while a change is being saved or its outcome is unknown. */
    locked: busy || pending !== undefined,
    load,
    edit,
    /** Creates a template from a message. Images are left out, because templates can't contain any. */
    saveMessage({ subject, body, html }: Pick<TemplateContent, 'subject' | 'body' | 'html'>) {
      edit(undefined, { ...EMPTY, subject, body, html: html === undefined ? html : sanitizeComposerHtml(html) })
    },
    fill(template: MailTemplate, values: FieldValues = {}) {
      setError('')
      setStatus('')
      setStep({ kind: 'fill', template, values })
    },
    choose: (selectedIds: ReadonlySet<string>) => step.kind === 'import' && setStep({ ...step, selectedIds }),
    save() {
      if (step.kind !== 'edit') return
      try {
        templateFields(form.values)
      } catch (failure) {
        return setError((failure as Error).message)
      }
      const { html, ...content } = form.values
      const template = { ...content, ...(html !== undefined && { html }) }
      send({ kind: 'save', id: step.id, expectedRevision: step.template?.revision ?? null, template })
    },
    remove: ({ id, revision }: MailTemplate) => send({ kind: 'delete', id, expectedRevision: revision }),
    /** Turns the edited template into a new one, which is created by the next save. */
    copy() {
      const { values } = form
      form.reset(EMPTY)
      form.change(values)
      setStep({ kind: 'edit', id: randomUuid() })
    },
    importSelected() {
      if (step.kind !== 'import') return
      const selectedRows = step.rows.filter(({ id }) => step.selectedIds.has(id))
      send({ kind: 'import', items: selectedRows.map(({ id, template }) => ({ id, template })) })
    },
    retry: () => pending && send(pending),
    readFile: (file: File) =>
      run(async () => {
        setStatus('')
        const text = await readTextFile(file, { maxBytes: MAX_TEMPLATE_FILE_BYTES, tooLarge: TEMPLATE_FILE_TOO_LARGE })
        const rows = parseTemplateFile(text, items)
        const selectedIds = new Set(rows.filter(({ duplicate }) => !duplicate).map(({ id }) => id))
        setStep({ kind: 'import', name: file.name, rows, selectedIds })
      }, 'The template file could not be read.'),
    exportAll: () =>
      run(async (signal) => {
        const response = await source.list(signal)
        setItems(response.items)
        const day = new Date().toISOString().slice(0, 10)
        const content = new Blob([serializeTemplates(response.items)], { type: 'application/json' })
        downloadBlob(`tavro-mail-templates-${day}.json`, content)
      }, 'Templates could not be exported.'),
    use: (template: MailTemplate, insert: () => void) =>
      run(async () => {
        insert()
        // This only affects the order of the templates, so errors don't matter.
        void source.act({ kind: 'use', id: template.id }).catch(() => {})
      }, 'The template could not be inserted.'),
    /** Leaves the current step, unless a change is pending or the user wants to keep unsaved edits. */
    leave(proceed: () => void) {
      if (busy) return
      if (pending) return setError('Retry the unconfirmed save before leaving. Your edits are kept here.')
      if (step.kind === 'edit') form.leave(proceed, UNSAVED)
      else proceed()
    },
    backToList() {
      setError('')
      setStep(LIST)
    },
  }
}

function contentOf({ title, category, subject, body, html, favorite }: MailTemplate): TemplateContent {
  return { title, category, subject, body, html, favorite }
}
