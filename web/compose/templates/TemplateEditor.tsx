/*
 * Edits one template, new or saved, through the form of the shared model. The html value decides
 * which body field is shown: a text area while it is undefined, the formatted editor otherwise.
 * Formatting converts the plain body to HTML, after which each edit updates both values, so that
 * returning to plain text only has to clear the HTML. The formatted editor is keyed by the reset
 * count, so a reset mounts it again with the new values.
 */
import { useCallback, useId, useRef, useState } from 'react'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { expandTabs, textToHtml } from '../composer-html.ts'
import type { RichTextHandle } from '../editor/RichTextEditor.tsx'
import { categoriesOf } from './TemplateList.tsx'
import type { TemplatesModel } from './use-templates.ts'

/**
 * Loaded when first rendered, so the editor may not be ready yet when the plain text area
 * disappears.
 */
const RichTextEditor = lazyComponent(
  () => import('../editor/RichTextEditor.tsx').then((module) => module.RichTextEditor),
  'Opening editor...',
)

export function TemplateEditor({ model, formId }: { model: TemplatesModel; formId: string }) {
  const { form, step, locked } = model
  /**
   * The value of `form.resetCount` when the user pressed "Delete". Reloading the template changes it, which closes the
   * confirmation.
   */
  const [resetCountAtDeletion, setResetCountAtDeletion] = useState<number>()
  const categoriesId = useId()
  const plainBody = useRef<HTMLTextAreaElement>(null)
  /** The caret of the plain text when formatting was added. */
  const caret = useRef<number | null>(null)
  // Restores the caret once the editor is ready, then clears it so that a later mount doesn't take
  // the focus. The callback must stay the same between renders, or React would detach and attach
  // the ref every time.
  const setEditor = useCallback((editor: RichTextHandle | null) => {
    if (!editor?.ready || caret.current === null) return
    editor.focus(caret.current)
    caret.current = null
  }, [])
  // A new template has no saved version, so deleting, copying and reloading are offered only in
  // the edit step.
  const template = step.kind === 'edit' ? step.template : undefined
  const { body, html } = form.values
  return (
    <>
      <Form id={formId} onSubmit={model.save}>
        <Field label="Template title">
          <input data-autofocus type="text" required maxLength={200} readOnly={locked} {...form.text('title')} />
        </Field>
        <div className="field-pair">
          <Field label="Category">
            <input
              type="text"
              aria-label="Category"
              maxLength={80}
              list={categoriesId}
              readOnly={locked}
              {...form.text('category')}
            />
          </Field>
          <Field label="Template subject">
            <input
              type="text"
              maxLength={998}
              placeholder="Leave blank to keep the message subject"
              readOnly={locked}
              {...form.text('subject')}
            />
          </Field>
        </div>
        <datalist id={categoriesId}>
          {categoriesOf(model.items).map((name) => (
            <option key={name} value={name} />
          ))}
        </datalist>
        <CheckField label="Favorite" disabled={locked} {...form.checkbox('favorite')} />
        <p className="note">
          {
            'Use {{date}}, {{sender_name}}, {{sender_email}}, or {{subject}} for message details. Fields such as {{recipient_name}}, {{company}}, and your own {{project}} are filled in before insertion. Attachments and embedded images are not saved in templates.'
          }
        </p>
        {html === undefined ? (
          <>
            <Field label="Template body">
              <textarea
                ref={plainBody}
                rows={9}
                maxLength={64_000}
                dir="auto"
                readOnly={locked}
                {...form.text('body')}
              />
            </Field>
            <div className="button-row">
              <button
                type="button"
                disabled={locked}
                onClick={() => {
                  // Read before the change below removes the text area. Tabs before the caret are
                  // expanded first, because each may become several characters: with a tab widened
                  // to n spaces, a caret after "a" and a tab moves from 2 to 1 + n.
                  caret.current = expandTabs(body.slice(0, plainBody.current!.selectionStart)).length
                  // The body is left alone here. The editor replaces it together with the HTML at
                  // its first change.
                  form.change({ html: textToHtml(body) })
                }}
              >
                Format template
              </button>
            </div>
          </>
        ) : (
          <RichTextEditor
            key={form.resetCount}
            ref={setEditor}
            label="Template body"
            html={html}
            disabled={locked}
            onChange={(changed, text) => form.change({ html: changed, body: text })}
            onPlain={() => form.change({ html: undefined })}
          />
        )}
      </Form>
      {template && (
        <div className="button-row">
          <button
            type="button"
            className="danger"
            disabled={locked}
            onClick={() => setResetCountAtDeletion(form.resetCount)}
          >
            Delete template
          </button>
          <button type="button" disabled={locked} onClick={model.copy}>
            Save as a new template
          </button>
          <button type="button" disabled={locked} onClick={() => model.leave(() => model.load())}>
            Reload saved version
          </button>
        </div>
      )}
      {template && resetCountAtDeletion === form.resetCount && (
        <Confirmation
          label="Delete template"
          question={`Delete “${template.title}”? Messages already using it are unchanged.`}
        >
          <button type="button" disabled={locked} onClick={() => setResetCountAtDeletion(undefined)}>
            Keep template
          </button>
          <button type="button" className="danger" disabled={locked} onClick={() => model.remove(template)}>
            Delete this template
          </button>
        </Confirmation>
      )}
    </>
  )
}
