/*
 * Lets the user pick a certificate file, checks its content and hands the result to the parent.
 * The parent owns the certificate, while this component remembers only the problem with the last
 * import. A failed import also clears the parent's certificate, so an earlier one doesn't stay in
 * use behind an error message.
 */
import { useState } from 'react'
import { errorMessage } from '../../lib/error-message.ts'
import { readTextFile } from '../../lib/read-text-file.ts'
import { FileButton } from '../../ui/FileButton.tsx'
import { checkCertificateFile } from './provider-settings.ts'

const LIMITS = { maxBytes: 65_536, tooLarge: 'That file is too large to be a certificate.' }
/**
 * This only filters the file dialog. checkCertificateFile decides what is accepted.
 */
const ACCEPTED_TYPES = '.pem,.crt,.cer,application/x-pem-file,application/x-x509-ca-cert,application/pkix-cert'

export interface ImportedCertificate {
  text: string
  /** The name of the imported file. */
  name: string
}

interface CertificateFieldProps {
  /** The accessible name of the file input. */
  label: string
  /** The label of the button while there is no certificate. */
  buttonLabel: string
  value: ImportedCertificate | undefined
  disabled?: boolean
  /** The status texts with and without a certificate. */
  importedNote(name: string): string
  /**
   * Shown only while there is neither a certificate nor a problem to report.
   */
  missingNote: string
  /** Whether the connection requires a certificate. */
  required?: boolean
  /**
   * Receives `undefined` after a failed import or when the user removes the certificate.
   */
  onChange(certificate: ImportedCertificate | undefined): void
}

/** Imports the self-signed certificate of a mail server or bridge. */
export function CertificateField(props: CertificateFieldProps) {
  const { label, buttonLabel, value, disabled, importedNote, missingNote, required = false, onChange } = props
  const [problem, setProblem] = useState('')
  const importFile = async (file: File) => {
    const result = await readCertificate(file)
    // A successful import clears the message left by an earlier failure.
    setProblem('problem' in result ? result.problem : '')
    onChange('certificate' in result ? { text: result.certificate, name: file.name } : undefined)
  }
  // The order matters: a certificate hides any problem, and a problem hides whether one is
  // required. A required field with neither is 'missing'.
  const state = value ? 'ready' : problem ? 'problem' : required ? 'missing' : 'optional'
  return (
    <div className="certificate-field">
      <div className="button-row">
        <FileButton
          label={label}
          accept={ACCEPTED_TYPES}
          disabled={disabled}
          onFiles={([file]) => file && importFile(file)}
        >
          {value ? 'Replace the certificate' : buttonLabel}
        </FileButton>
        {value && !required && (
          <button type="button" className="quiet" disabled={disabled} onClick={() => onChange(undefined)}>
            Remove
          </button>
        )}
      </div>
      <p role="status" className="note" data-state={state}>
        {value ? importedNote(value.name) : problem || missingNote}
      </p>
    </div>
  )
}

/**
 * Reading errors are returned in the same form as failed checks, so importFile handles both
 * through `problem`.
 */
async function readCertificate(file: File) {
  try {
    return checkCertificateFile(await readTextFile(file, LIMITS))
  } catch (error) {
    return { problem: errorMessage(error, 'That file could not be read.') }
  }
}
