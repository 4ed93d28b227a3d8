import { Icon } from '../../ui/Icon.tsx'
import { isEmptyDraft, type SampleDraft, useSampleTexts } from '../sample/sample-texts.ts'
import { useMail } from '../use-mail.ts'

/** The message that somebody began in the sample mailbox, while its Drafts folder is shown. */
export function useSampleDraft(): SampleDraft | undefined {
  const { compose } = useSampleTexts()
  const shown = useMail((mail) => !mail.readOnly && mail.folder === 'Drafts' && !mail.searching)
  return shown && !isEmptyDraft(compose) ? compose : undefined
}

export function SampleDraftRow({ subject }: SampleDraft) {
  const setOpen = useMail((mail) => mail.setComposeOpen)
  return (
    // biome-ignore lint/a11y/useSemanticElements: it stands among the rows of the list
    <div role="listitem">
      <button type="button" className="draft-row" onClick={() => setOpen(true)}>
        <Icon name="file-pen-line" />
        <strong>{subject || 'New message'}</strong>
        <small>Continue saved draft</small>
      </button>
    </div>
  )
}
