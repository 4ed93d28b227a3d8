/*
 * Shows the selected text in an editable field and offers two ways to translate it. The button
 * translates on the device, where the browser can, and puts the result into a second field. The
 * link opens Google Translate with the text in its address, so the text goes there only when the
 * user follows the link. Both use the same text and language choices.
 */
import { useState } from 'react'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { canTranslateOnDevice, translateOnDevice } from './on-device-translation.ts'

/**
 * The two limits differ because the link carries the whole text in its address. A text of 6,000
 * characters can still be translated on the device, but gets no link.
 */
const MAX_TEXT_LENGTH = 20_000
const MAX_LINK_TEXT_LENGTH = 5_000
const TRANSLATION_SITE = 'https://translate.google.com/'

/**
 * These codes go unchanged both to the on-device translation and into the link, so a new entry has
 * to suit both.
 */
const TRANSLATION_LANGUAGES = [
  ['en', 'English'],
  ['es', 'Spanish'],
  ['fr', 'French'],
  ['de', 'German'],
  ['it', 'Italian'],
  ['pt', 'Portuguese'],
  ['nl', 'Dutch'],
  ['pl', 'Polish'],
  ['uk', 'Ukrainian'],
  ['ja', 'Japanese'],
  ['ko', 'Korean'],
  ['zh', 'Chinese'],
  ['ar', 'Arabic'],
  ['hi', 'Hindi'],
]

interface TranslateDialogProps {
  text: string
  onClose(): void
}

export function TranslateDialog({ text: selectedText, onClose }: TranslateDialogProps) {
  // Cut here because maxLength restricts only what the user types, not a value set by code. The
  // prop is read on the first render only, so another selection needs a new key.
  const [text, setText] = useState(selectedText.slice(0, MAX_TEXT_LENGTH))
  const [from, setFrom] = useState('auto')
  const [to, setTo] = useState('en')
  const { data: translation, busy, error, run } = useLatestRequest<string>('Translation could not finish.')
  const isTooLong = text.length > MAX_LINK_TEXT_LENGTH
  // URLSearchParams escapes the text, so that "a & b" becomes "a+%26+b" and cannot break off the
  // query.
  const query = new URLSearchParams({ sl: from, tl: to, text, op: 'translate' })
  // For blank or overlong text this is undefined. React then leaves out the href, and the anchor
  // can't be followed.
  const url = text.trim() && !isTooLong ? `${TRANSLATION_SITE}?${query}` : undefined
  return (
    <Dialog
      title="Translate"
      closeLabel="Close translation"
      onClose={onClose}
      footer={
        <button type="button" onClick={onClose}>
          Done
        </button>
      }
    >
      <Field label="Text">
        <textarea
          rows={6}
          maxLength={MAX_TEXT_LENGTH}
          aria-label="Text to translate"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </Field>
      <div className="field-pair">
        <LanguageSelect label="From" value={from} canDetect onChange={setFrom} />
        <LanguageSelect label="To" value={to} onChange={setTo} />
      </div>
      {canTranslateOnDevice() ? (
        <button
          type="button"
          className="primary"
          disabled={busy || !text.trim()}
          onClick={() => run((signal) => translateOnDevice(text, from, to, signal))}
        >
          {busy ? 'Translating on this device...' : 'Translate on this device'}
        </button>
      ) : (
        <p className="note">On-device translation is not available in this browser.</p>
      )}
      {translation !== undefined && (
        <Field label="Translation">
          <textarea rows={6} readOnly value={translation} />
        </Field>
      )}
      <StatusLine busy={busy} error={error} />
      <p className="note">
        To use Google Translate, open it with the text shown above.{' '}
        <a href={url} target="_blank" rel="noopener noreferrer" aria-disabled={!url}>
          Open Google Translate
        </a>
      </p>
      {isTooLong && <p className="note">Select a shorter passage to use Google Translate.</p>}
    </Dialog>
  )
}

interface LanguageSelectProps {
  label: string
  value: string
  canDetect?: boolean
  onChange(code: string): void
}

/**
 * Only the source language may be "auto", which is not in the list of languages. A select without
 * canDetect must therefore get a listed code as its value.
 */
function LanguageSelect({ label, value, canDetect = false, onChange }: LanguageSelectProps) {
  return (
    <Field label={label}>
      <select value={value} onChange={(event) => onChange(event.target.value)}>
        {canDetect && <option value="auto">Detect language</option>}
        {TRANSLATION_LANGUAGES.map(([code, name]) => (
          <option key={code} value={code}>
            {name}
          </option>
        ))}
      </select>
    </Field>
  )
}
