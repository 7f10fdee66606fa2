import './consent.ts';
import './mcp.ts';
import './oauth.ts';
