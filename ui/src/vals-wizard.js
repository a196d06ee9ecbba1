// Values of the first-run wizard.

/** The call rule the wizard shows as chosen; null when the marked programs disagree. */
export function onbRuleOf({ onbCallRule, callsKnownApps, callsTrigger }) {
  if (onbCallRule) return onbCallRule;
  const rules = new Set(callsKnownApps.filter((program) => program.on).map((program) => program.rule).filter(Boolean));
  if (rules.size > 1) return null;
  const [rule] = rules;
  if (rule && rule !== 'off') return rule;
  return callsTrigger === 'auto' ? 'audio' : 'ask';
}

export const wizardVals = () => ({});
