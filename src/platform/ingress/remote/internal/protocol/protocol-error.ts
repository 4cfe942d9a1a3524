export type ProtocolErrorCode =
  | 'invalid_hex'
  | 'invalid_uuid'
  | 'invalid_base64url'
  | 'too_large'
  | 'invalid_utf8'
  | 'invalid_json'
  | 'invalid_string'
  | 'invalid_number'
  | 'duplicate_key'
  | 'too_deep'
  | 'invalid_frame'
  | 'invalid_message'
  | 'invalid_context';

/** What a peer sent, or what it would be sent, is refused. The error never holds any of it. */
export class ProtocolError extends Error {
  override name = 'ProtocolError';
  readonly code: ProtocolErrorCode;

  constructor(code: ProtocolErrorCode) {
    super(code);
    this.code = code;
  }
}
