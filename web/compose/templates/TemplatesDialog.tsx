/*
 * Hosts the steps of working with templates: the list, the editor, filling in, and import review.
 * One model holds the current step and its state, and the dialog picks the title, body and footer
 * button from it. With a message to write into, choosing a template leads to filling and
 * inserting; without one, it leads to the editor. The fill result is computed here, so that the
 * preview and the main button agree on whether the template can be inserted.
 */
import { useId } from 'react'
import type { TemplateMembers } from '../../api/source.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { TemplateEditor } from './TemplateEditor.tsx'
import { type FilledTemplate, filledTemplate, TemplateFill } from './TemplateFill.tsx'
import { TemplateImportReview } from './TemplateImportReview.tsx'
import { TemplateList } from './TemplateList.tsx'
import type { FieldValues } from './template-fields.ts'
import { type TemplatesModel, useTemplates } from './use-templates.ts'
import './templates.css'

interface TemplatesDialogProps {
  source: TemplateMembers
  onClose(): void
  /** Set in the composer, to insert templates into the message. */
  writing?: {
    builtIn: FieldValues
    /**
     * Offered in the list as content for a new template, and its subject decides whether the fill
     * step starts with the template's subject ticked.
     */
    message: FilledTemplate
    /** Throws if the message can't be changed now. */
    insert(filled: FilledTemplate, useSubject: boolean): void
  }
}

/** Manages the templates of an account, and inserts them into a message. */
export function TemplatesDialog({ source, writing, onClose }: TemplatesDialogProps) {
  const model = useTemplates(source)
  const { step, busy, form, locked } = model
  // Connects the submit button in the footer with the form in the body. The button is outside that
  // form, so it needs the id to submit it.
  const formId = useId()
  // Closing goes through the model, as going back to the list does, so that the model controls
  // when a step is left.
  const close = () => model.leave(onClose)
  // Stays undefined outside the fill step, and also without a message to insert into.
  const filled = step.kind === 'fill' && writing ? filledTemplate(step, writing.builtIn) : undefined
  // The note is keyed by the kind of step, so a new step mounts it again and its ref scrolls the
  // dialog up. Typing in the fill step keeps the same key and leaves the scroll position alone.
  // The editor is keyed by the step's id, so its local state isn't carried over to another edit.
  return (
    <Dialog
      title={titleOf(model)}
      closeLabel="Close templates"
      className="templates"
      busy={busy}
      hasUnsavedWork={step.kind === 'edit' && form.changed}
      onClose={close}
      footer={
        <>
          <StatusLine>{(step.kind === 'list' || !form.changed) && model.status}</StatusLine>
          {step.kind === 'edit' && <DiscardConfirmation form={form} disabled={locked} />}
          {step.kind === 'list' ? (
            <button type="button" disabled={busy} onClick={close}>
              Done
            </button>
          ) : (
            <button type="button" disabled={busy} onClick={() => model.leave(model.backToList)}>
              Back to templates
            </button>
          )}
          <MainButton model={model} formId={formId} insertable={filled && 'value' in filled} />
        </>
      }
    >
      <p key={step.kind} ref={scrollToTop} className="note">
        Private to this account in this Tavro installation.
      </p>
      {step.kind === 'list' && (
        <TemplateList
          model={model}
          message={writing?.message}
          onChoose={(template) => (writing ? model.fill(template) : model.edit(template))}
        />
      )}
      {step.kind === 'edit' && <TemplateEditor key={step.id} model={model} formId={formId} />}
      {step.kind === 'fill' && writing && filled && (
        <TemplateFill
          formId={formId}
          step={step}
          builtIn={writing.builtIn}
          filled={filled}
          hasSubject={writing.message.subject.trim() !== ''}
          busy={busy}
          onType={(values) => model.fill(step.template, values)}
          onInsert={(filled, useSubject) =>
            model.use(step.template, () => {
              // The order matters: if insert throws, onClose is not reached.
              writing.insert(filled, useSubject)
              onClose()
            })
          }
        />
      )}
      {step.kind === 'import' && <TemplateImportReview {...step} readOnly={locked} onChoose={model.choose} />}
      {model.error && <Alert>{model.error}</Alert>}
    </Dialog>
  )
}

/** Each step starts at the top, however far the previous one was scrolled. */
function scrollToTop(first: HTMLElement | null): void {
  // React also calls the ref with null when the note is removed. Only the direct parent is
  // scrolled, so the note must stay an immediate child of the scrolling element.
  first?.parentElement?.scrollTo(0, 0)
}

/**
 * An edit step without a template is for a new one.
 */
function titleOf({ step }: TemplatesModel): string {
  if (step.kind === 'edit') return step.template ? 'Edit mail template' : 'New mail template'
  if (step.kind === 'fill') return 'Insert mail template'
  return step.kind === 'import' ? 'Import mail templates' : 'Mail templates'
}

interface MainButtonProps {
  model: TemplatesModel
  formId: string
  /**
   * Only read in the fill step, where undefined counts as not insertable.
   */
  insertable?: boolean
}

/**
 * Picks the one main action of a step. The check for a pending request comes before the step's own
 * action, so after an attempt that is still pending the user gets a retry instead of a second,
 * separate request.
 */
function MainButton({ model, formId, insertable }: MainButtonProps) {
  const { step, busy, pending, form } = model
  if (step.kind === 'list') return null
  // While the first attempt is running, the button doesn't say "Retry".
  if (pending && !busy) {
    return (
      <button type="button" className="primary" onClick={model.retry}>
        {step.kind === 'import' ? 'Retry import' : 'Retry change'}
      </button>
    )
  }
  if (step.kind === 'import') {
    // Import has no form to submit, so its button calls the model directly. A selection of 1 reads
    // "Import 1 template", and 0 disables the button.
    const { size } = step.selectedIds
    return (
      <button type="button" className="primary" disabled={busy || size === 0} onClick={model.importSelected}>
        Import {size} {size === 1 ? 'template' : 'templates'}
      </button>
    )
  }
  // Saving needs a title that isn't blank. An existing template also needs a change, while a new
  // one can be saved with the title alone.
  const unchanged = step.kind === 'edit' && (!form.values.title.trim() || (step.template && !form.changed))
  const isInvalid = step.kind === 'fill' ? !insertable : unchanged
  const insertText = busy ? 'Inserting...' : 'Insert template'
  return (
    <button type="submit" form={formId} className="primary" disabled={busy || isInvalid} aria-busy={busy}>
      {step.kind === 'fill' ? insertText : 'Save template'}
    </button>
  )
}
