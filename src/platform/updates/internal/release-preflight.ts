/** Whether a release build has what it needs to be signed and notarized. The release tool asks before it builds. */
export interface PreflightVerdict {
  ok: boolean;
  mode: 'cert-file' | 'keychain' | 'none';
  errors: string[];
  warnings: string[];
}

const APPLE_TRIPLE = ['APPLE_ID', 'APPLE_APP_SPECIFIC_PASSWORD', 'APPLE_TEAM_ID'];

export function evaluateReleasePreflight(
  env: Readonly<Record<string, string | undefined>>,
  platform: string,
): PreflightVerdict {
  if (platform !== 'darwin') {
    const warnings = [`building on ${platform}: macOS signing/notarization checks skipped`];
    return { ok: true, mode: 'none', errors: [], warnings };
  }
  const isSet = (name: string) => Boolean(env[name]?.trim());
  const errors: string[] = [];
  const warnings: string[] = [];
  const mode = isSet('CSC_LINK') ? 'cert-file' : isSet('APPLE_KEYCHAIN_PROFILE') ? 'keychain' : 'none';

  if (mode === 'cert-file' && !isSet('CSC_KEY_PASSWORD')) {
    errors.push('CSC_LINK is set but CSC_KEY_PASSWORD is missing (password for the signing cert)');
  }
  if (mode === 'keychain') {
    warnings.push(
      'keychain signing is used (APPLE_KEYCHAIN_PROFILE set): a Developer ID Application identity must exist in the unlocked login keychain',
    );
  }
  if (mode === 'none') {
    errors.push(
      'no macOS signing credentials found: set CSC_LINK + CSC_KEY_PASSWORD (CI) or APPLE_KEYCHAIN_PROFILE (local keychain)',
    );
  }
  const missing = APPLE_TRIPLE.filter((name) => !isSet(name));
  if (!isSet('APPLE_KEYCHAIN_PROFILE') && missing.length > 0) {
    errors.push(
      `notarization is enabled but no notarization credentials found: set APPLE_KEYCHAIN_PROFILE, or the Apple triple (missing: ${missing.join(', ')})`,
    );
  }
  return { ok: errors.length === 0, mode, errors, warnings };
}

export function formatPreflightReport({ ok, mode, errors, warnings }: PreflightVerdict): string {
  return [
    `Release preflight — signing mode: ${mode}`,
    ...warnings.map((text) => `  ⚠ ${text}`),
    ...errors.map((text) => `  ✖ ${text}`),
    ok ? '  ✔ credentials present — safe to build a signed release' : '  ✖ FAIL',
  ].join('\n');
}
