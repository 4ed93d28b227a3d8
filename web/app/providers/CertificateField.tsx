import { useState } from 'react'
import { errorMessage } from '../../lib/error-message.ts'
import { readTextFile } from '../../lib/read-text-file.ts'
import { FileButton } from '../../ui/FileButton.tsx'
import { checkCertificateFile } from './provider-settings.ts'

const LIMITS = { maxBytes: 65_536, tooLarge: 'That file is too large to be a certificate.' }
const ACCEPTED = '.pem,.crt,.cer,application/x-pem-file,application/x-x509-ca-cert,application/pkix-cert'

export interface ChosenCertificate {
  text: string
  /** Of the file that it came in. */
  name: string
}

interface CertificateFieldProps {
  /** Names the file chooser. */
  label: string
  /** What the button says while there is none. */
  offer: string
  value: ChosenCertificate | undefined
  disabled?: boolean
  /** What is said of one that is there, and while there is none. */
  ready(name: string): string
  missing: string
  /** It is needed: nothing works without it. */
  required?: boolean
  onChange(certificate: ChosenCertificate | undefined): void
}

/** The certificate that a mail server or a bridge has made for itself. */
export function CertificateField(props: CertificateFieldProps) {
  const { label, offer, value, disabled, ready, missing, required = false, onChange } = props
  const [problem, setProblem] = useState('')
  const take = async (file: File) => {
    const checked = await readCertificate(file)
    setProblem('problem' in checked ? checked.problem : '')
    onChange('certificate' in checked ? { text: checked.certificate, name: file.name } : undefined)
  }
  const state = value ? 'ready' : problem ? 'problem' : required ? 'missing' : 'optional'
  return (
    <div className="certificate-field">
      <div className="button-row">
        <FileButton label={label} accept={ACCEPTED} disabled={disabled} onFiles={([file]) => file && take(file)}>
          {value ? 'Replace the certificate' : offer}
        </FileButton>
        {value && !required && (
          <button type="button" className="quiet" disabled={disabled} onClick={() => onChange(undefined)}>
            Remove
          </button>
        )}
      </div>
      <p role="status" className="note" data-state={state}>
        {value ? ready(value.name) : problem || missing}
      </p>
    </div>
  )
}

async function readCertificate(file: File) {
  try {
    return checkCertificateFile(await readTextFile(file, LIMITS))
  } catch (error) {
    return { problem: errorMessage(error, 'That file could not be read.') }
  }
}
