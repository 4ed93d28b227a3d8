import { useEffect, useState } from 'react'
import type {
  MailTemplate,
  MailTemplateAction,
  MailTemplateResult,
  TemplateContent,
} from '../../../shared/mail/templates.ts'
import { OpenWrite } from '../../api/open-write.ts'
import type { TemplateMembers } from '../../api/source.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { readTextFile } from '../../lib/read-text-file.ts'
import { downloadBlob } from '../../lib/start-download.ts'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { sanitizeComposerHtml } from '../composer-html.ts'
import { type FieldValues, templateFields } from './template-fields.ts'
import {
  LARGEST_TEMPLATE_FILE,
  parseTemplateFile,
  serializeTemplates,
  TEMPLATE_FILE_TOO_LARGE,
  type TemplateImportRow,
} from './template-file.ts'
import type { TemplateView } from './template-list.ts'

export type TemplatesStep =
  | { kind: 'list' }
  /** Without a template a new one is written. */
  | { kind: 'edit'; id: string; template?: MailTemplate }
  /** With what was typed for the fields that the message does not know. */
  | { kind: 'fill'; template: MailTemplate; values: FieldValues }
  | { kind: 'import'; name: string; rows: TemplateImportRow[]; chosen: ReadonlySet<string> }

interface TemplateFilter {
  search: string
  /** Empty for all. */
  category: string
  view: TemplateView
}

export type TemplatesModel = ReturnType<typeof useTemplates>

const LIST: TemplatesStep = { kind: 'list' }
const EVERYTHING: TemplateFilter = { search: '', category: '', view: 'all' }
const EMPTY: TemplateContent = { title: '', category: '', subject: '', body: '', html: undefined, favorite: false }
/** These leave open whether the server has done what it was asked for. */
const OPEN = ['', 'CONNECTION_FAILED', 'REQUEST_FAILED']
const UNSAVED = { question: 'Discard these unsaved template edits?', discard: 'Discard edits' }

/** The templates of an account while their dialog is open, and what is being done with them. */
export function useTemplates(source: TemplateMembers) {
  const [write] = useState(
    () => new OpenWrite<MailTemplateAction, MailTemplateResult>(({ code }) => !OPEN.includes(code)),
  )
  const [items, setItems] = useState<MailTemplate[]>([])
  const [step, setStep] = useState<TemplatesStep>(LIST)
  const [filter, setFilter] = useState(EVERYTHING)
  const [status, setStatus] = useState('')
  const form = useForm<TemplateContent>(EMPTY)
  const { busy, error, run, setError } = useTask()
  const pending = write.request

  const load = (signal?: AbortSignal) =>
    run(async (stop) => {
      const answer = await source.list(signal ?? stop)
      setItems(answer.items)
      if (step.kind !== 'edit') return
      const template = answer.items.find(({ id }) => id === step.id)
      if (template) edit(template)
      else setStep(LIST)
    }, 'Templates could not load.')
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once for each account
  useEffect(() => {
    // After a new sign-in the source is another one of the same account: what was typed stays.
    if (!form.changed) load()
  }, [source])

  const edit = (template?: MailTemplate, content = template ? contentOf(template) : EMPTY) => {
    setError('')
    form.show(content)
    setStep({ kind: 'edit', id: template?.id ?? randomUuid(), template })
  }

  const send = (action: MailTemplateAction) =>
    run(async () => {
      const sent = pending ?? action
      const answer = await write.send(sent, async (request) => {
        const result = await source.act(request)
        const saved = request.kind !== 'save' || result.items.some(({ id }) => id === request.id)
        if (!saved) throw new Error('The saved template could not be confirmed.')
        return result
      })
      setItems(answer.items)
      if (sent.kind === 'save') return edit(answer.items.find(({ id }) => id === sent.id))
      if (sent.kind === 'import') {
        setFilter(EVERYTHING)
        setStatus(`${answer.added ?? 0} templates added; ${answer.skipped ?? 0} already present.`)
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
    /** Nothing can be changed while an answer is awaited, or was lost. */
    locked: busy || pending !== undefined,
    load,
    edit,
    /** Begins a template with a message. Its pictures stay where they are: templates have none. */
    keep({ subject, body, html }: Pick<TemplateContent, 'subject' | 'body' | 'html'>) {
      edit(undefined, { ...EMPTY, subject, body, html: html === undefined ? html : sanitizeComposerHtml(html) })
    },
    fill(template: MailTemplate, values: FieldValues = {}) {
      setError('')
      setStep({ kind: 'fill', template, values })
    },
    choose: (chosen: ReadonlySet<string>) => step.kind === 'import' && setStep({ ...step, chosen }),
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
    /** The next save makes another template of what stands there. */
    copy() {
      const { values } = form
      form.show(EMPTY)
      form.change(values)
      setStep({ kind: 'edit', id: randomUuid() })
    },
    importChosen() {
      if (step.kind !== 'import') return
      const chosen = step.rows.filter(({ id }) => step.chosen.has(id))
      send({ kind: 'import', items: chosen.map(({ id, template }) => ({ id, template })) })
    },
    retry: () => pending && send(pending),
    readFile: (file: File) =>
      run(async () => {
        setStatus('')
        const text = await readTextFile(file, { bytes: LARGEST_TEMPLATE_FILE, tooLarge: TEMPLATE_FILE_TOO_LARGE })
        const rows = parseTemplateFile(text, items)
        const chosen = new Set(rows.filter(({ duplicate }) => !duplicate).map(({ id }) => id))
        setStep({ kind: 'import', name: file.name, rows, chosen })
      }, 'The template file could not be read.'),
    exportAll: () =>
      run(async (signal) => {
        const answer = await source.list(signal)
        setItems(answer.items)
        const day = new Date().toISOString().slice(0, 10)
        const content = new Blob([serializeTemplates(answer.items)], { type: 'application/json' })
        downloadBlob(`tavro-mail-templates-${day}.json`, content)
      }, 'Templates could not be exported.'),
    use: (template: MailTemplate, insert: () => void) =>
      run(async () => {
        insert()
        // Only the order of the templates depends on that.
        void source.act({ kind: 'use', id: template.id }).catch(() => {})
      }, 'The template could not be inserted.'),
    /** Leaves what is shown, unless an answer is still to come or edits would be lost. */
    leave(go: () => void) {
      if (busy) return
      if (pending) return setError('Retry the unconfirmed save before leaving. Your edits are kept here.')
      if (step.kind === 'edit') form.leave(go, UNSAVED)
      else go()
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
