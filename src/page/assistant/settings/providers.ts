/** Addresses that are filled in with one press. */
import type { AiConfigPatch } from '../../../shared/bridge/assistant.ts';

interface Provider {
  name: string;
  settings: AiConfigPatch;
}

const cloud = (name: string, cloudUrl: string, cloudModel: string): Provider => ({
  name,
  settings: { cloudUrl, cloudModel },
});

/** Servers as they are set up by themselves, on this computer. */
export const LOCAL: Provider[] = [
  { name: 'Ollama', settings: { localUrl: 'http://127.0.0.1:11434/v1', localModel: 'llama3.1' } },
  { name: 'LM Studio', settings: { localUrl: 'http://127.0.0.1:1234/v1' } },
];

export const CLOUD: Provider[] = [
  cloud('OpenAI', 'https://api.openai.com/v1', 'gpt-4o-mini'),
  cloud('OpenRouter', 'https://openrouter.ai/api/v1', 'openai/gpt-4o-mini'),
  cloud('Groq', 'https://api.groq.com/openai/v1', 'llama-3.1-8b-instant'),
  cloud('Gemini', 'https://generativelanguage.googleapis.com/v1beta/openai', 'gemini-2.0-flash'),
  cloud('Claude Haiku', 'https://api.anthropic.com/v1', 'claude-haiku-5-5'),
  cloud('Claude Sonnet', 'https://api.anthropic.com/v1', 'claude-sonnet-5-5'),
];
